import { useEffect, useEffectEvent, useRef } from "react";
import { useConversationScroll } from "../scroller/conversation";

/** Near enough to the end of what is shown to want what came after it. */
const NEAR_END = 1_200;

interface LaterMessagesLoaderProps {
  onLoadLater(): void;
  /** The reader wants the newest message, which is not among those that are shown. */
  onLeave(): void;
}

/** For a conversation that shows a stretch from its middle: reading on brings the next messages. */
export function LaterMessagesLoader({ onLoadLater, onLeave }: LaterMessagesLoaderProps) {
  const { scrollRef, following, openEnd } = useConversationScroll();
  const load = useEffectEvent(onLoadLater);
  const leave = useEffectEvent(onLeave);
  /** Every conversation begins by following, before it has been brought to its place. */
  const hasPaused = useRef(false);

  useEffect(openEnd, [openEnd]);
  useEffect(() => {
    const region = scrollRef.current;
    if (following && hasPaused.current) leave();
    if (following || !region) return;
    hasPaused.current = true;
    const loadNearEnd = () => region.scrollHeight - region.scrollTop - region.clientHeight < NEAR_END && load();
    region.addEventListener("scroll", loadNearEnd, { passive: true });
    return () => region.removeEventListener("scroll", loadNearEnd);
  }, [scrollRef, following]);
  return null;
}
