import type { ConversationMessage } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { memo } from "react";
import { ContextDividerRow } from "./context-divider-row";
import { messageOfReply, noReplyAtom, useHasLiveReply, type LiveReplyAtom } from "./live-reply";
import { ChatMessageItem, type ChatMessageItemProps } from "./message/chat-message-item";
import type { MessageActions } from "./message/message-actions";

export interface MessageRowsProps {
  conversationId: string;
  /** Those of the active branch that have been loaded, oldest first. A message that did not change stays the same object. */
  messages: readonly ConversationMessage[];
  /** Keep the atom the same: the reply alone reads it. Null once the reply stands among the messages. */
  replyAtom: LiveReplyAtom;
  actions: MessageActions;
  /** The question that is being changed in its place. */
  editingId?: string | null;
  /** For the messages that are not alone at their place: the ids of all that stand there. */
  versions?: Readonly<Record<string, readonly string[]>>;
  /** The messages after which the model forgets what was before. */
  contextDividers?: readonly string[];
  onDeleteDivider?(messageId: string): void;
  /** In a column beside another one: only the messages of this role are shown. */
  side?: "user" | "assistant";
}

/**
 * A row is known by its place, the message that it follows. So the reply that is being written, the stored one that it
 * becomes and its other versions are one and the same row: nothing is drawn anew, and selection and focus stay.
 */
export function MessageRows({ conversationId, messages, replyAtom, actions, side, ...props }: MessageRowsProps) {
  const hasReply = useHasLiveReply(replyAtom);
  const shared = { conversationId, actions, isParallelMode: side !== undefined };
  const placeAt = (index: number) => messages[index - 1]?.id ?? messages[0]?.parentId ?? conversationId;

  const rows = messages.flatMap((message, index) => {
    if (side && (message.role === "user") !== (side === "user")) return [];
    const { id } = message;
    const hasDivider = props.contextDividers?.includes(id);
    const before = messages[index - 1];
    return (
      <Row
        key={placeAt(index)}
        place={placeAt(index)}
        {...shared}
        message={message}
        question={before?.role === "user" ? before : undefined}
        isLast={index === messages.length - 1}
        isEditing={id === props.editingId}
        versions={props.versions?.[id]}
        hasDivider={hasDivider}
        onDeleteDivider={hasDivider ? props.onDeleteDivider : undefined}
      />
    );
  });
  if (hasReply && side !== "user") {
    const place = placeAt(messages.length);
    rows.push(<Row key={place} place={place} {...shared} replyAtom={replyAtom} />);
  }
  return rows;
}

interface RowProps extends Omit<ChatMessageItemProps, "message"> {
  message?: ConversationMessage;
  /** In place of a message. The row reads it by itself, so that a piece of text redraws nothing else. */
  replyAtom?: LiveReplyAtom;
  hasDivider?: boolean;
  onDeleteDivider?(messageId: string): void;
}

const Row = memo(function Row({ replyAtom = noReplyAtom, hasDivider, onDeleteDivider, ...item }: RowProps) {
  const reply = useAtomValue(replyAtom);
  const message = item.message ?? (reply && messageOfReply(reply));
  if (!message) return null;
  return (
    <div data-message-id={message.id}>
      <ChatMessageItem
        {...item}
        message={message}
        isStreaming={reply?.streaming}
        resumesAt={reply?.resumesAt}
        isStored={!reply}
      />
      {hasDivider && <ContextDividerRow onDelete={onDeleteDivider && (() => onDeleteDivider(message.id))} />}
    </div>
  );
});
