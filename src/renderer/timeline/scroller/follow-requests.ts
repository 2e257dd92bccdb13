/*
 * Turns a conversation's growing request count into calls of its scroller's follow. The watcher
 * draws nothing: its effect compares the count with a baseline held in a ref, stores the new
 * baseline, then follows if asked. It must stand inside a Conversation, or useConversationScroll
 * throws.
 */
import { useAtomValue } from "jotai";
import { useEffect, useRef, useState } from "react";
import { useConversationScroll } from "./conversation";
import { followIntentCountAtom } from "./follow-count";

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
  // The new count is taken over here too, so becoming active later does not carry out an old
  // request.
  if (now.sessionId !== before.sessionId || !now.isActive) return { baseline, follows: false };
  // Keeping the old baseline leaves 1 > 0 true for the run after loading.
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
  // Kept from the first render: without initialCount, requests made before mounting count as dealt
  // with.
  const [first] = useState({ sessionId, count: initialCount ?? count });
  const baseline = useRef<Baseline>(first);

  useEffect(() => {
    const decision = decideFollowIntent(baseline.current, { sessionId, count, isLoaded, isActive });
    baseline.current = decision.baseline;
    if (decision.follows) follow();
  }, [sessionId, count, isLoaded, isActive, follow]);
  return null;
}
