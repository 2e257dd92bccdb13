import type { PersonRequest } from "@riziro/shared/permissions";
import type { BegunAnswer } from "@riziro/shared/waiting-messages";
import { atom, useAtom, type SetStateAction, type WritableAtom } from "jotai";
import { openKeptDrafts } from "../../../state/drafts/kept-drafts";

type RequestIds = Pick<PersonRequest, "requestId" | "sessionId">;
type AnswerAtom<Answer> = WritableAtom<Answer, [SetStateAction<Answer>], void>;

/** The host puts their words into the session's draft when their requests have ended without them. */
const kept = openKeptDrafts<BegunAnswer>("begun-answers", "没有提交的回答");

/** By the request's id: after an interruption, or a look at another Core, the same request is heard of anew. */
const answers = new Map<string, AnswerAtom<object>>();

function openAnswer({ requestId, sessionId }: RequestIds, empty: object): AnswerAtom<object> {
  const begun = atom(empty);
  // Another window may have gone on with it.
  begun.onMount = (set) => {
    let before: object | undefined;
    set((now) => (before = now));
    kept.read(requestId).then(
      (newest) => set((now) => (newest?.answer && now === before ? newest.answer : now)),
      (error: unknown) => console.error("[草稿] 读取没有提交的回答失败:", error),
    );
  };
  return atom(
    (get) => get(begun),
    (get, set, next) => {
      set(begun, next);
      const answer = get(begun);
      kept.write([[requestId, { sessionId, answer, words: wordsIn(answer) }]]);
    },
  );
}

/** What the person has begun to answer. It stays whatever they look at in between, and whatever window they go on in. */
export function begunAnswerOf<Answer extends object>(request: RequestIds, empty: Answer) {
  let answer = answers.get(request.requestId);
  if (!answer) answers.set(request.requestId, (answer = openAnswer(request, empty)));
  return answer as unknown as AnswerAtom<Answer>;
}

export const useBegunAnswer = <Answer extends object>(request: PersonRequest, empty: Answer) =>
  useAtom(begunAnswerOf(request, empty));

/** What a plan is told, and each question that no option answers. */
function wordsIn(answer: { feedback?: string; answers?: readonly { customText: string }[] }): string {
  const texts = [answer.feedback ?? "", ...(answer.answers ?? []).map(({ customText }) => customText)];
  return texts
    .map((text) => text.trim())
    .filter(Boolean)
    .join("\n");
}
