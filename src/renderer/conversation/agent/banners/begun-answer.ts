import type { PersonRequest } from "@riziro/shared/permissions";
import { atom, useAtom, type PrimitiveAtom } from "jotai";

const answers = new WeakMap<PersonRequest, PrimitiveAtom<object>>();

/** What the person has begun to answer. It stays while the request waits, whatever they look at in between. */
export function useBegunAnswer<Answer extends object>(request: PersonRequest, empty: Answer) {
  let answer = answers.get(request);
  if (!answer) answers.set(request, (answer = atom<object>(empty)));
  return useAtom(answer as PrimitiveAtom<Answer>);
}
