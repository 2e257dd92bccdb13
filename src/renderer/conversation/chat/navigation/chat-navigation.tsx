/*
 * Brings the navigation aids into the message column and shows a bar while earlier messages are on
 * view. Both parts take their list from useNavigationItems, which covers the whole branch and not
 * just the loaded messages. In an excerpt there are two ways on: loading the following messages,
 * or returning to the newest.
 */
import { useAtomValue, useStore } from "jotai";
import { useCallback } from "react";
import { useAction } from "../../../lib/use-action";
import { LaterMessagesLoader, MessageRevealer, SessionMinimap, StickyUserMessageBanner } from "../../../timeline";
import { Button } from "../../../ui/button";
import { chatStateOf } from "../state/chat-state";
import { useNavigationItems } from "./branch-outline";
import { jumpToMessage, readLater, returnToNewest } from "./jump-to-message";

/**
 * The loader in the scroller and the button in the bar both use this, so a failure is told in the
 * same words.
 */
function useReadLater(conversationId: string) {
  const store = useStore();
  return useAction("后面的消息没能加载", () => readLater(store, conversationId));
}

/** What leads through the column of messages. It stands inside their scroller. */
export function ChatNavigation({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const items = useNavigationItems(conversationId);
  const isExcerpt = useAtomValue(chatStateOf(conversationId).excerpt) !== null;
  const later = useReadLater(conversationId);
  // Keeps its identity between renders, so the minimap is not handed a new function each time.
  const jump = useCallback((id: string) => void jumpToMessage(store, conversationId, id), [store, conversationId]);
  return (
    <>
      <StickyUserMessageBanner items={items} />
      <SessionMinimap items={items} onJump={jump} />
      <MessageRevealer />
      {isExcerpt && (
        <LaterMessagesLoader onLoadLater={later.run} onLeave={() => returnToNewest(store, conversationId)} />
      )}
    </>
  );
}

/** Says that the conversation does not end where the shown messages do. */
export function ExcerptBar({ conversationId, lastId }: { conversationId: string; lastId?: string }) {
  const store = useStore();
  const items = useNavigationItems(conversationId);
  const later = useReadLater(conversationId);
  // What comes after the last shown message: with 30 items and that message at index 9 it is 30 -
  // 1 - 9 = 20. While the items are still unknown the list is empty and findIndex gives -1, so the
  // count is 0 - 1 + 1 = 0.
  const count = items.length - 1 - items.findIndex(({ id }) => id === lastId);
  return (
    <div className="chat-column flex shrink-0 flex-wrap items-center gap-x-2 py-2 text-caption text-muted-foreground">
      <span role="status" className="flex-1 tabular-nums">
        正在查看较早的消息，后面还有 {count} 条
      </span>
      <Button kind="quiet" size="small" isBusy={later.isBusy} onClick={() => later.run()}>
        继续加载
      </Button>
      <Button size="small" onClick={() => returnToNewest(store, conversationId)}>
        跳到最新
      </Button>
    </div>
  );
}
