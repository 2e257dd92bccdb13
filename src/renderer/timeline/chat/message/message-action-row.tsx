/*
 * Draws the footer of a message: the switch between versions, a note on a stopped reply, and the
 * buttons that act on the message. Which buttons appear depends on the role and on which handlers
 * `actions` holds, so an empty object leaves only the plugins, copying and a disabled version
 * switch. Deleting goes through a dialog whose open state lives here, while the other actions call
 * their handler directly.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { Bot, ChevronLeft, ChevronRight, GitBranch, Pencil, RotateCw, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { MessagePlugins } from "../../../controls/plugins/message-plugins";
import { useAction } from "../../../lib/use-action";
import { IconButton } from "../../../ui/icon-button";
import { MessageCopyButton } from "../../message/copy-button";
import { messageFooter, shownOnHover } from "../../message/message-frame";
import { DeleteMessageDialog } from "./delete-dialog";
import type { MessageActions } from "./message-actions";

interface MessageActionRowProps {
  conversationId: string;
  message: ConversationMessage;
  /** What the message shows, and so what is copied. */
  text: string;
  actions: MessageActions;
  /**
   * Left out when the message is the only one at its place, and the switch is then not drawn.
   */
  versions?: readonly string[];
}

/** Shown while the pointer or the focus is in the message. What says something about it always shows. */
export function MessageActionRow({ conversationId, message, text, actions, versions }: MessageActionRowProps) {
  // The id, for another version may come to stand in this row while the dialog is open.
  const [deletingId, setDeletingId] = useState<string | null>(null);
  // The note on a stopped reply needs text and no error. A stopped reply without text is explained
  // by `MissingReply` in the message body instead.
  const { id, role, error, stopped } = message;
  const isQuestion = role === "user";
  const { onDelete, onResend, onStartEdit, onOpenHistory, onShowVersion, onMoveToAgent } = actions;
  return (
    <footer className={`mt-1.5 ${messageFooter}`}>
      {versions && <Versions id={id} versions={versions} onShow={onShowVersion} />}
      {!isQuestion && stopped && !error && text && <span>（已中止）</span>}
      <div className={`gap-0.5 ${shownOnHover}`}>
        <MessagePlugins reference={{ kind: "chat", sessionId: conversationId, messageId: id }} />
        {text && <MessageCopyButton text={text} isTyped={isQuestion} />}
        {isQuestion && onResend && (
          <IconButton size="small" label="重新发送" icon={<RotateCw />} onClick={() => onResend(message)} />
        )}
        {isQuestion && onStartEdit && (
          <IconButton size="small" label="编辑后重发" icon={<Pencil />} onClick={() => onStartEdit(message)} />
        )}
        {!isQuestion && onMoveToAgent && <MigrateToAgentButton onMove={onMoveToAgent} />}
        {onDelete && (
          <IconButton size="small" tone="danger" label="删除" icon={<Trash2 />} onClick={() => setDeletingId(id)} />
        )}
        {isQuestion && onOpenHistory && (
          <IconButton size="small" label="查看历史版本" icon={<GitBranch />} onClick={() => onOpenHistory(id)} />
        )}
      </div>
      {deletingId === id && onDelete && (
        <DeleteMessageDialog
          conversationId={conversationId}
          messageId={id}
          onConfirm={() => onDelete(id)}
          onClose={() => setDeletingId(null)}
        />
      )}
    </footer>
  );
}

/**
 * Passes the promise of `onMove` to `useAction`, whose `isBusy` changes the label and the button
 * while the move is under way.
 */
function MigrateToAgentButton({ onMove }: { onMove(): Promise<void> }) {
  const { run, isBusy } = useAction("切换到 Agent 模式失败", onMove);
  const label = isBusy ? "切换中..." : "切换到 Agent 模式";
  return <IconButton size="small" label={label} icon={<Bot />} isBusy={isBusy} onClick={() => run()} />;
}

interface VersionsProps {
  id: string;
  versions: readonly string[];
  onShow: MessageActions["onShowVersion"];
}

/**
 * Steps through the messages at one place. A click is handed to `onShow` with the current id and a
 * direction; the new version then arrives as a new `id` in the same mounted component, which is
 * what lets the focus be carried over.
 */
function Versions({ id, versions, onShow }: VersionsProps) {
  // Counts from zero, so the label adds one: the second of three versions reads 2 / 3.
  const index = versions.indexOf(id);
  const group = useRef<HTMLDivElement>(null);
  // Set by the group's click handler, which the buttons' clicks bubble up to. A click on the
  // numbers sets it to null.
  const pressed = useRef<HTMLButtonElement>(null);
  // At either end the button that was pressed is disabled, and the keyboard goes on with the other.
  useEffect(() => {
    // Runs after the new version is drawn, when `disabled` is already up to date. Going forward
    // from the second to the last of three disables the next button, and the focus moves to the
    // previous one.
    if (pressed.current?.disabled)
      group.current?.querySelector<HTMLElement>("button:enabled")?.focus({ preventScroll: true });
    // Cleared so that a later change of `id` from elsewhere does not pull the focus here.
    pressed.current = null;
  }, [id]);
  // Looks one place ahead in the direction of the step. At index 2 of three versions,
  // `versions[3]` is undefined and disables the next button; at index 0, `versions[-1]` does the
  // same for the previous one.
  const step = (by: -1 | 1) => ({
    disabled: !onShow || versions[index + by] === undefined,
    onClick: () => onShow?.(id, by),
  });
  return (
    <div
      ref={group}
      onClick={({ target }) => (pressed.current = (target as Element).closest("button"))}
      role="group"
      aria-label="版本"
      className="flex items-center tabular-nums"
    >
      <IconButton size="small" label="上一个版本" icon={<ChevronLeft />} {...step(-1)} />
      {index + 1} / {versions.length}
      <IconButton size="small" label="下一个版本" icon={<ChevronRight />} {...step(1)} />
    </div>
  );
}
