/*
 * Draws one conversation as a button with its title, marks and age, plus the menus that act on it.
 * Opening, pinning and archiving go through hooks, while renaming is held by the parent: the row
 * reports the wish through `onRename` and becomes a text field once `isRenaming` comes back true.
 * Deleting merely sets an atom.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { Archive, ArchiveRestore, Ellipsis, PanelTop, PencilLine, Pin, PinOff, Trash2 } from "lucide-react";
import { useState, type ReactNode } from "react";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, Menu, MenuDivider, MenuItem } from "../../../ui/menu";
import { Tooltip } from "../../../ui/tooltip";
import { shortcutOf } from "../../keys";
import { useOpenSession } from "../../state";
import { TitleField } from "../../tabs";
import { pendingDeletionAtom } from "../sidebar-atoms";
import { useConversationActions } from "./conversation-actions";
import { relativeTime } from "./relative-time";

interface ConversationRowProps {
  conversation: ConversationMeta;
  isActive: boolean;
  isRenaming: boolean;
  isInOtherWindow: boolean;
  hasDraft: boolean;
  /**
   * The time comes from the parent, so that the ages of all rows given the same value agree.
   */
  now: number;
  /**
   * An id starts renaming that row; null ends it.
   */
  onRename(id: string | null): void;
}

export function ConversationRow({ conversation, isActive, isRenaming, now, ...props }: ConversationRowProps) {
  const { id, title, pinned, archived, updatedAt } = conversation;
  const open = useOpenSession();
  // The pointer leaves the row for the open menu, so hover alone would hide the menu's button and
  // bring back the age. Only the button's menu sets this, not the context menu.
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const { togglePin, toggleArchive } = useConversationActions();
  const askToDelete = useSetAtom(pendingDeletionAtom);

  // Must stay below the hooks above, whose number and order may not change between renders. The
  // field replaces the whole row, menus included.
  if (isRenaming) return <TitleField conversationId={id} title={title} onEnd={() => props.onRename(null)} />;

  // Built once and used in both the context menu and the button's menu, so the two can't drift
  // apart. Key hints appear only on the active row.
  const entries: ReactNode = (
    <>
      <MenuItem icon={pinned ? <PinOff /> : <Pin />} onSelect={() => void togglePin(id)}>
        {pinned ? "取消置顶" : "置顶对话"}
      </MenuItem>
      <MenuItem
        icon={<PencilLine />}
        keys={isActive ? shortcutOf("rename-item").keys : undefined}
        onSelect={() => props.onRename(id)}
      >
        重命名
      </MenuItem>
      <MenuItem icon={archived ? <ArchiveRestore /> : <Archive />} onSelect={() => void toggleArchive(id)}>
        {archived ? "取消归档" : "归档"}
      </MenuItem>
      <MenuDivider />
      <MenuItem
        tone="danger"
        icon={<Trash2 />}
        keys={isActive ? shortcutOf("delete-item").keys : undefined}
        onSelect={() => askToDelete(id)}
      >
        删除对话
      </MenuItem>
    </>
  );

  // A double click fires its two clicks first, so `open` has been called before renaming starts.
  // The menu's button stands beside the main one, since buttons can't be nested, and lies over the
  // age. The age turns invisible rather than going away, which keeps the title's width steady, and
  // the menu's button is merely transparent, so the keyboard can still reach it.
  return (
    <ContextMenu
      trigger={
        <div
          className={`group relative flex h-8 items-center rounded-md text-control transition-colors ${
            isActive ? "bg-selected" : "hover:bg-hover"
          }`}
        >
          <Tooltip side="right">
            <button
              type="button"
              data-riziro-navigation-item="session"
              data-riziro-navigation-active={isActive || undefined}
              aria-current={isActive || undefined}
              onClick={() => void open("chat", id, title)}
              onDoubleClick={() => props.onRename(id)}
              className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-left focus-visible:-outline-offset-2"
            >
              {props.isInOtherWindow && (
                <PanelTop aria-label="在其他窗口打开" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              <span className="min-w-0 flex-1 one-line">{title}</span>
              {props.hasDraft && (
                <PencilLine aria-label="输入框有未发送内容" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              <span
                className={`shrink-0 text-caption text-muted-foreground tabular-nums ${
                  isMenuOpen ? "invisible" : "group-focus-within:invisible group-hover:invisible"
                }`}
              >
                {relativeTime(updatedAt, now)}
              </span>
            </button>
          </Tooltip>
          <span
            className={`absolute right-1 flex ${
              isMenuOpen ? "" : "opacity-0 group-hover:opacity-100 focus-within:opacity-100"
            }`}
          >
            <Menu
              align="end"
              onOpenChange={setIsMenuOpen}
              trigger={<IconButton size="small" label={`“${title}”的更多操作`} icon={<Ellipsis />} />}
            >
              {entries}
            </Menu>
          </span>
        </div>
      }
    >
      {entries}
    </ContextMenu>
  );
}
