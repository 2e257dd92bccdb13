import type { PersonRequest } from "@riziro/shared/permissions";
import { atom, useAtom, type SetStateAction, type WritableAtom } from "jotai";
import { openKeptDrafts } from "../../../state/drafts/kept-drafts";

type AnswerAtom<Answer> = WritableAtom<Answer, [SetStateAction<Answer>], void>;

/** The host drops them when their requests have ended. */
const kept = openKeptDrafts<object>("begun-answers", "没有提交的回答");

/** By the request's id: after an interruption, or a look at another Core, the same request is heard of anew. */
const answers = new Map<string, AnswerAtom<object>>();

function openAnswer(requestId: string, empty: object): AnswerAtom<object> {
  const begun = atom(empty);
  // Another window may have gone on with it.
  begun.onMount = (set) => {
    let before: object | undefined;
    set((now) => (before = now));
    kept.read(requestId).then(
      (newest) => set((now) => (newest && now === before ? newest : now)),
      (error: unknown) => console.error("[草稿] 读取没有提交的回答失败:", error),
    );
  };
  return atom(
    (get) => get(begun),
    (get, set, next) => {
      set(begun, next);
      kept.write([[requestId, get(begun)]]);
    },
  );
}

/** What the person has begun to answer. It stays whatever they look at in between, and whatever window they go on in. */
export function begunAnswerOf<Answer extends object>({ requestId }: Pick<PersonRequest, "requestId">, empty: Answer) {
  let answer = answers.get(requestId);
  if (!answer) answers.set(requestId, (answer = openAnswer(requestId, empty)));
  return answer as unknown as AnswerAtom<Answer>;
}

export const useBegunAnswer = <Answer extends object>(request: PersonRequest, empty: Answer) =>
  useAtom(begunAnswerOf(request, empty));
