import { atom, useAtomValue, type PrimitiveAtom } from "jotai";
import { useEffect, useRef, useState } from "react";
import { useConversationScroll } from "./conversation";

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

interface Baseline {
  sessionId: string;
  count: number;
}

/** What a change means: the requests that are dealt with from now on, and whether to follow. */
export function decideFollowIntent(
  before: Baseline,
  now: Baseline & { isLoaded: boolean; isActive: boolean },
): { baseline: Baseline; follows: boolean } {
  const baseline = { sessionId: now.sessionId, count: now.count };
  if (now.sessionId !== before.sessionId || !now.isActive) return { baseline, follows: false };
  if (!now.isLoaded) return { baseline: before, follows: false };
  return { baseline, follows: now.count > before.count };
}

interface FollowIntentWatcherProps {
  sessionId: string;
  isLoaded?: boolean;
  isActive?: boolean;
  initialCount?: number;
}

export function FollowIntentWatcher({
  sessionId,
  isLoaded = true,
  isActive = true,
  initialCount,
}: FollowIntentWatcherProps) {
  const { follow } = useConversationScroll();
  const count = useAtomValue(followIntentCountAtom(sessionId));
  const [first] = useState({ sessionId, count: initialCount ?? count });
  const baseline = useRef<Baseline>(first);

  useEffect(() => {
    const decision = decideFollowIntent(baseline.current, { sessionId, count, isLoaded, isActive });
    baseline.current = decision.baseline;
    if (decision.follows) follow();
  }, [sessionId, count, isLoaded, isActive, follow]);
  return null;
}
