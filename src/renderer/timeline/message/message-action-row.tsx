/*
 * Draws the row under a message: the time of a question, buttons for what can be done with it, a
 * switch between versions and a mark on a stopped reply. Apart from copying, a control appears
 * only when its handler is present in `actions`, so the caller decides what is offered, and some
 * are for questions alone. Deleting first opens a dialog, whose visibility is the only state here.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { ChevronLeft, ChevronRight, GitBranch, Pencil, RotateCw, Trash2 } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../ui/icon-button";
import { MessageCopyButton } from "./copy-button";
import { DeleteMessageDialog } from "./delete-dialog";
import type { MessageActions } from "./message-actions";
import { formatMessageTime } from "./message-time";

interface MessageActionRowProps {
  /**
   * Used only by the delete dialog, which loads the branch tree with it.
   */
  conversationId: string;
  message: ConversationMessage;
  /**
   * Can differ from `message.content`: for a question it comes without the context blocks. When it
   * is empty there is no copy button.
   */
  copiedText: string;
  actions: MessageActions;
  /**
   * Message ids in the order in which the arrows step through them. With a, b and c, message b
   * reads 2 / 3 with both arrows active, while at a the left one is disabled.
   */
  versions?: readonly string[];
}

/** Shown while the pointer or the focus is in the message. What says something about it always shows. */
export function MessageActionRow({ conversationId, message, copiedText, actions, versions }: MessageActionRowProps) {
  const [isDeleting, setIsDeleting] = useState(false);
  const { id, role, content, error, stopped, attachments = [] } = message;
  const hasFailed = error !== undefined && error !== null;
  // Without text, error or files there is nothing to act on, as with a reply that has not begun.
  // The version switch and the stopped mark are then absent too. The return has to stay below
  // `useState`, so that the hook runs on each render.
  if (!content && !hasFailed && attachments.length === 0) return null;

  const isQuestion = role === "user";
  const { onDelete, onResend, onStartEdit, onOpenHistory, onShowVersion } = actions;
  // Hides by opacity instead of removing, so the buttons keep their space and can still be reached
  // with Tab, which then reveals them through `focus-within`.
  const onHover =
    "flex items-center opacity-0 transition-opacity group-focus-within/message:opacity-100 group-hover/message:opacity-100";
  return (
    <footer
      className={`flex h-6 items-center gap-1 text-caption text-muted-foreground ${isQuestion ? "-mt-1 -mr-1" : "mt-1 -ml-1"}`}
    >
      {isQuestion && (
        <time className={`message-time tabular-nums ${onHover}`}>{formatMessageTime(message.createdAt)}</time>
      )}
      <div className={onHover}>
        {copiedText && <MessageCopyButton text={copiedText} />}
        {isQuestion && onResend && (
          <IconButton size="small" label="重新发送" icon={<RotateCw />} onClick={() => onResend(message)} />
        )}
        {isQuestion && onStartEdit && (
          <IconButton size="small" label="编辑后重发" icon={<Pencil />} onClick={() => onStartEdit(message)} />
        )}
        {onDelete && (
          <IconButton size="small" tone="danger" label="删除" icon={<Trash2 />} onClick={() => setIsDeleting(true)} />
        )}
        {isQuestion && onOpenHistory && (
          <IconButton size="small" label="查看历史版本" icon={<GitBranch />} onClick={() => onOpenHistory(id)} />
        )}
      </div>
      {versions && onShowVersion && (
        <div role="group" aria-label="版本" className="flex items-center tabular-nums">
          <IconButton
            size="small"
            label="上一个版本"
            icon={<ChevronLeft />}
            disabled={id === versions[0]}
            onClick={() => onShowVersion(id, -1)}
          />
          {versions.indexOf(id) + 1} / {versions.length}
          <IconButton
            size="small"
            label="下一个版本"
            icon={<ChevronRight />}
            disabled={id === versions.at(-1)}
            onClick={() => onShowVersion(id, 1)}
          />
        </div>
      )}
      {!isQuestion && stopped && !hasFailed && <span>（已中止）</span>}
      {isDeleting && onDelete && (
        <DeleteMessageDialog
          conversationId={conversationId}
          messageId={id}
          onConfirm={() => onDelete(id)}
          onClose={() => setIsDeleting(false)}
        />
      )}
    </footer>
  );
}
