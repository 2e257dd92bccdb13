import type { PersonRequest } from "@riziro/shared/permissions";
import { atom, useAtom, type PrimitiveAtom } from "jotai";

/** By the request's id: after an interruption, or a look at another Core, the same request is heard of anew. */
const answers = new Map<string, PrimitiveAtom<object>>();

/** What the person has begun to answer. It stays whatever they look at in between. */
export function begunAnswerOf<Answer extends object>({ requestId }: PersonRequest, empty: Answer) {
  let answer = answers.get(requestId);
  if (!answer) answers.set(requestId, (answer = atom<object>(empty)));
  return answer as PrimitiveAtom<Answer>;
}

export const useBegunAnswer = <Answer extends object>(request: PersonRequest, empty: Answer) =>
  useAtom(begunAnswerOf(request, empty));
