import { atom, type PrimitiveAtom } from "jotai";

const counts = new Map<string, PrimitiveAtom<number>>();

/** How often views have asked the conversation to return to its newest message. */
export function followIntentCountAtom(sessionId: string): PrimitiveAtom<number> {
  let count = counts.get(sessionId);
  if (!count) counts.set(sessionId, (count = atom(0)));
  return count;
}

/** Write a conversation's id to bring every view of it back to its end. */
export const requestFollowAtom = atom(null, (_get, set, sessionId: string) =>
  set(followIntentCountAtom(sessionId), (count) => count + 1),
);
