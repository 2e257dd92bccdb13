import { useEffect, useLayoutEffect } from "react";
import { useConversationScroll } from "./conversation";
import type { ConversationScrollPosition } from "./scroll-position";

/** Where the reader was in each conversation, for as long as the page lives. */
const scrollSnapshotStore = new Map<string, ConversationScrollPosition>();

/** Brings the reader back to where they were; a conversation opened for the first time starts at its newest message. */
export function ConversationScrollRestorer({ id, isReady }: { id: string; isReady: boolean }) {
  const { scrollRef, following, restore, follow, snapshot } = useConversationScroll();

  useLayoutEffect(() => {
    if (!isReady) return;
    const position = scrollSnapshotStore.get(id);
    if (position) restore(position);
    else follow(false);
  }, [id, isReady, restore, follow]);

  useEffect(() => {
    const region = scrollRef.current;
    if (!isReady || !region || following) return;
    const save = () => {
      const position = snapshot();
      if (position) scrollSnapshotStore.set(id, position);
    };
    save();
    region.addEventListener("scroll", save, { passive: true });
    return () => {
      region.removeEventListener("scroll", save);
      save();
    };
  }, [id, isReady, following, scrollRef, snapshot]);

  useEffect(() => {
    // Who follows wants the newest message, also when more has come meanwhile.
    if (isReady && following) scrollSnapshotStore.delete(id);
  }, [id, isReady, following]);
  return null;
}
