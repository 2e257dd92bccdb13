import { useEffect, useRef } from "react";
import { Spinner } from "../ui/spinner";
import { useConversationScroll } from "./scroller/conversation";

/** Near enough to the top to want what was before. */
const nearTop = 1_200;

interface EarlierMessagesLoaderProps {
  hasMore: boolean;
  isLoading: boolean;
  onLoadMore(): Promise<void>;
}

/** Loads older messages before the reader comes to the end of those that are there. */
export function EarlierMessagesLoader({ hasMore, isLoading, onLoadMore }: EarlierMessagesLoaderProps) {
  const { scrollRef, following } = useConversationScroll();
  const isArmed = useRef(true);

  useEffect(() => {
    const region = scrollRef.current;
    if (!region || !hasMore || isLoading) return;
    // Who follows needs nothing older, unless there is too little to scroll back through.
    if (following && region.scrollHeight > region.clientHeight) return;
    const loadNearTop = () => {
      const isNear = region.scrollTop < nearTop;
      if (!isNear) isArmed.current = true;
      if (!isNear || !isArmed.current) return;
      isArmed.current = false;
      onLoadMore().then(
        () => (isArmed.current = true),
        () => {
          // The notice above the messages offers another try; so does scrolling away and back.
        },
      );
    };
    loadNearTop();
    region.addEventListener("scroll", loadNearTop, { passive: true });
    return () => region.removeEventListener("scroll", loadNearTop);
  }, [scrollRef, hasMore, following, isLoading, onLoadMore]);

  if (!hasMore || !isLoading) return null;
  return (
    <span
      role="status"
      aria-label="正在加载历史消息"
      className="absolute top-2 left-1/2 z-10 flex -translate-x-1/2 animate-appear-late rounded-full bg-popover p-1.5 text-muted-foreground shadow-floating *:size-4"
    >
      <Spinner />
    </span>
  );
}
