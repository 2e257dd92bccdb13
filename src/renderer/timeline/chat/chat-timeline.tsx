import type { ReactNode } from "react";
import { MissingReply } from "../message/missing-reply";
import { MessageColumn } from "../scroller/message-column";
import { useHasLiveReply } from "./live-reply";
import { MessageRows, type MessageRowsProps } from "./message-rows";

export interface ChatTimelineProps extends Omit<MessageRowsProps, "side"> {
  isLoaded: boolean;
  /** There are older messages; `onLoadMore` puts them in front. */
  hasMore: boolean;
  onLoadMore(): Promise<void>;
  /** Shown when there is no message. */
  emptyState?: ReactNode;
  /** Lies over the single column, and may use its scroller. */
  navigation?: ReactNode;
  /** Shown after the last message: what went wrong, or what to do next. */
  children?: ReactNode;
}

export default function LoadedChatTimeline({
  isLoaded,
  hasMore,
  onLoadMore,
  emptyState,
  navigation,
  children,
  ...rows
}: ChatTimelineProps) {
  const { conversationId, messages, actions, editingId } = rows;
  const hasReply = useHasLiveReply(rows.replyAtom);
  const isAtRest = isLoaded && !hasReply;
  const last = messages.at(-1);

  return (
    <MessageColumn
      id={conversationId}
      isLoaded={isLoaded}
      isGrowing={hasReply}
      hasMore={hasMore}
      onLoadMore={onLoadMore}
      navigation={navigation}
    >
      <MessageRows {...rows} />
      {isAtRest && !last && emptyState}
      {isAtRest && last?.role === "user" && last.id !== editingId && (
        <MissingReply onResend={actions.onResend && (() => actions.onResend?.(last))}>
          这个问题还没有得到回复
        </MissingReply>
      )}
      {children}
    </MessageColumn>
  );
}
