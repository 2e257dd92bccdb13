import type { ReactNode } from "react";
import { StatusNotice } from "../../ui/status-notice";
import { EarlierMessagesLoader } from "../earlier-messages-loader";
import { useHasLiveReply } from "./live-reply";
import { MessageRows, type MessageRowsProps } from "./message-rows";
import { MissingReply } from "./message/missing-reply";
import { Conversation, ConversationScrollRegion, ScrollToLatestButton } from "../scroller/conversation";
import { FollowIntentWatcher } from "../scroller/follow-requests";
import { ConversationScrollRestorer } from "../scroller/saved-positions";
import { useEarlierMessages } from "../use-earlier-messages";

export interface ChatTimelineProps extends Omit<MessageRowsProps, "side"> {
  isLoaded: boolean;
  /** There are older ones; `onLoadMore` puts them in front. */
  hasMore: boolean;
  onLoadMore(): Promise<void>;
  /** Shown when there is no message. */
  emptyState?: ReactNode;
  /** Lies over the single column, and may use its scroller. */
  navigation?: ReactNode;
  /** Shown after the last message: what went wrong, or what to do next. */
  children?: ReactNode;
}

export default function LoadedChatTimeline(props: ChatTimelineProps) {
  // Another conversation begins anew, with its own place and state.
  return <Timeline key={props.conversationId} {...props} />;
}

function Timeline({ isLoaded, hasMore, onLoadMore, emptyState, navigation, children, ...rows }: ChatTimelineProps) {
  const { conversationId, messages, actions, editingId } = rows;
  const earlier = useEarlierMessages(hasMore, onLoadMore);
  const hasReply = useHasLiveReply(rows.replyAtom);
  const isAtRest = isLoaded && !hasReply;
  const last = messages.at(-1);

  return (
    <Conversation
      aria-label="消息"
      data-riziro-navigation-region="conversation"
      resize={hasReply ? "smooth" : "instant"}
    >
      <ConversationScrollRestorer id={conversationId} isReady={isLoaded} />
      <EarlierMessagesLoader hasMore={hasMore} isLoading={earlier.isLoading} onLoadMore={earlier.load} />
      <FollowIntentWatcher sessionId={conversationId} isLoaded={isLoaded} />
      <ConversationScrollRegion className="chat-column-scrolled min-h-full gap-4 py-6">
        {earlier.failure !== null && (
          <StatusNotice message={earlier.failure} onRetry={() => void earlier.load().catch(() => {})} />
        )}
        <MessageRows {...rows} />
        {isAtRest && !last && emptyState}
        {isAtRest && last?.role === "user" && last.id !== editingId && (
          <MissingReply question={last} actions={actions}>
            这个问题还没有得到回复
          </MissingReply>
        )}
        {children}
      </ConversationScrollRegion>
      <div className="pointer-events-none absolute inset-x-(--scrollbar-size) bottom-0 h-5 bg-linear-to-t from-card" />
      {navigation}
      <ScrollToLatestButton />
    </Conversation>
  );
}
