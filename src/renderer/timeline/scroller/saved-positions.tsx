import { useEffect, useRef } from "react";
import { useConversationScroll } from "./conversation";
import type { ConversationScrollPosition } from "./scroll-position";

/** Where the reader was in each conversation, for as long as the page lives. */
export const scrollSnapshotStore = new Map<string, ConversationScrollPosition>();

/** Brings the reader back to where they were; a conversation opened for the first time starts at its newest message. */
export function ConversationScrollRestorer({ id, isReady }: { id: string; isReady: boolean }) {
  const { scrollRef, following, restore, follow, snapshot } = useConversationScroll();
  const handled = useRef<string>(null);

  useEffect(() => {
    const region = scrollRef.current;
    if (!isReady || !region) return;
    if (handled.current !== id) {
      handled.current = id;
      const position = scrollSnapshotStore.get(id);
      if (position) restore(position);
      else follow(false);
    }
    // Who follows wants the newest message, also when more has come meanwhile.
    if (following) {
      scrollSnapshotStore.delete(id);
      return;
    }
    const save = () => {
      const position = snapshot();
      if (position) scrollSnapshotStore.set(id, position);
    };
    region.addEventListener("scroll", save, { passive: true });
    return () => {
      region.removeEventListener("scroll", save);
      if (region.isConnected) save();
    };
  }, [id, isReady, following, scrollRef, restore, follow, snapshot]);
  return null;
}
