/*
 * Draws one chat conversation as a row that can be opened, renamed, previewed and acted on. Two
 * sets of controls share the right edge: a row given a tab shows a close button, and any other
 * shows the time, which gives way to archive and menu buttons under the pointer or the focus.
 * While it is being renamed, a title field takes the place of the whole row. Renaming goes through
 * a shared atom that names both list and id, so the same conversation in another list stays as it
 * is.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { AppWindow, Ellipsis, PencilLine, Pin, X } from "lucide-react";
import { memo, useState, type ReactNode } from "react";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, Menu } from "../../../ui/menu";
import { Spinner } from "../../../ui/spinner";
import { Tooltip } from "../../../ui/tooltip";
import { useConversationPreview } from "../../preview/conversation-preview";
import { useOpenSession } from "../../../state";
import { ReplyMark, TitleField } from "../../tabs";
import { regeneratingTitleIdsAtom, renamedRowAtom, type ListName } from "../sidebar-atoms";
import { ArchiveButton } from "./archive-button";
import { useConversationActions } from "./conversation-actions";
import { relativeTime } from "./relative-time";
import { focusNextRow, focusRow } from "./row-focus";
import { RowMenu, type TabClosing } from "./row-menu";

/**
 * Most of the state comes from the parent, so that the row itself subscribes to little.
 */
interface ConversationRowProps {
  list: ListName;
  conversation: ConversationMeta;
  isActive: boolean;
  /** The one row of its list that the Tab key reaches. */
  isStop: boolean;
  /**
   * Decided by the parent; the row only writes to the atom when renaming starts or ends.
   */
  isRenaming: boolean;
  isInOtherWindow: boolean;
  hasDraft: boolean;
  /** The time, for rows that say when their conversation last changed. */
  now?: number;
  /**
   * Its presence makes this a row of an open tab: it brings the close button and lets the middle
   * button close the tab.
   */
  tab?: TabClosing;
}

/**
 * The memo compares props by identity, so a parent that builds a new tab object each time makes
 * the row render each time.
 */
export const ConversationRow = memo(function ConversationRow(props: ConversationRowProps) {
  const { list, conversation, isActive, isStop, isInOtherWindow, tab } = props;
  const { id, title, pinned } = conversation;
  const openSession = useOpenSession();
  const setRenamed = useSetAtom(renamedRowAtom);
  const { togglePin } = useConversationActions();
  // Reads the whole array of ids, so each row renders again when a title starts or ends, not just
  // the row concerned.
  const isRegenerating = useAtomValue(regeneratingTitleIdsAtom).includes(id);
  // Serves the title and the window button alike. A double click on the title runs it for both
  // clicks before the renaming begins.
  const open = () => void openSession("chat", id, title);
  // Called before the early return for renaming, because hooks must run in the same order in each
  // render. The active row has no preview, its conversation being in view already.
  const preview = useConversationPreview(conversation, { side: "right", isDisabled: isActive });

  if (props.isRenaming) {
    // Focus returns to the row only when a key ended the renaming; after a click elsewhere it
    // would be taken from what was clicked. The frame in between gives React time to draw the
    // row's button again, which does not exist while the field is there.
    const end = (isByKey: boolean) => {
      setRenamed(null);
      if (isByKey) requestAnimationFrame(() => focusRow(list, id));
    };
    return (
      <div data-conversation-row>
        <TitleField conversationId={id} title={title} onEnd={end} />
      </div>
    );
  }

  // One element serves two places: the context menu of the whole row and, in a row without a tab,
  // the menu behind the ellipsis. The entry that leads to another window exists only when one has
  // the conversation.
  const menu = <RowMenu {...{ list, conversation, isActive, tab }} onGoToWindow={isInOtherWindow ? open : undefined} />;
  return (
    <ContextMenu
      trigger={
        <div
          data-conversation-row
          {...preview.anchor}
          // The middle button would begin to scroll.
          onMouseDown={(event) => event.button === 1 && event.preventDefault()}
          onAuxClick={(event) => event.button === 1 && tab?.close()}
          className={`group relative flex h-8 items-center rounded-md pr-1 text-control transition-colors ${
            isActive ? "bg-selected" : "hover:bg-hover"
          }`}
        >
          {pinned && list === "all" && (
            <IconButton size="small" tabIndex={-1} label="取消置顶" icon={<Pin />} onClick={() => void togglePin(id)} />
          )}
          {isInOtherWindow && (
            <IconButton
              size="small"
              tabIndex={-1}
              label="前往所在窗口"
              tooltip="在其他窗口打开，点击前往"
              icon={<AppWindow />}
              onClick={open}
            />
          )}
          <Tooltip side={preview.isDisabled ? "right" : "top"}>
            <button
              type="button"
              tabIndex={isStop ? 0 : -1}
              data-conversation-id={id}
              data-riziro-navigation-item="session"
              data-riziro-navigation-active={isActive || undefined}
              aria-current={isActive || undefined}
              onClick={open}
              onDoubleClick={() => setRenamed({ list, id })}
              className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-left focus-visible:-outline-offset-2"
            >
              <ReplyMark conversationId={id} />
              {isRegenerating && (
                <span
                  role="img"
                  aria-label="正在重新生成标题"
                  className="flex shrink-0 text-muted-foreground *:size-3.5"
                >
                  <Spinner />
                </span>
              )}
              <span className="min-w-0 one-line">{title}</span>
              {props.hasDraft && (
                <PencilLine aria-label="输入框有未发送内容" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
            </button>
          </Tooltip>
          {tab ? (
            <span className="hidden group-hover:flex group-focus-within:flex">
              <IconButton
                size="small"
                tabIndex={isStop ? 0 : -1}
                label="关闭当前 Tab"
                icon={<X />}
                onClick={tab.close}
              />
            </span>
          ) : (
            <RowActions {...{ conversation, isStop }} now={props.now ?? 0}>
              {menu}
            </RowActions>
          )}
          {preview.panel}
        </div>
      }
    >
      {menu}
    </ContextMenu>
  );
});

/**
 * The children are the contents of the menu, built by the row so that both menus agree.
 */
interface RowActionsProps {
  conversation: ConversationMeta;
  isStop: boolean;
  now: number;
  children: ReactNode;
}

/** When the conversation last changed; under the pointer, what can be done with it. */
function RowActions({ conversation, isStop, now, children }: RowActionsProps) {
  // A conversation without the field counts as not archived.
  const { id, archived = false, updatedAt } = conversation;
  const { toggleArchive } = useConversationActions();
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const [isArmed, setIsArmed] = useState(false);
  // Hover and focus alone would hide the buttons as soon as the pointer moved into the open menu
  // or away from an armed archive button. Either state keeps them in place and the time hidden.
  const areShown = isMenuOpen || isArmed;
  // The buttons follow the row's own place in the tab order: in a row that is not the stop, the
  // Tab key passes them by.
  const tabIndex = isStop ? 0 : -1;
  return (
    <>
      <Tooltip text={`最后更新：${new Date(updatedAt).toLocaleString("zh-CN")}`}>
        <time
          className={`shrink-0 pr-1 text-caption text-muted-foreground tabular-nums ${
            areShown ? "hidden" : "group-hover:hidden group-focus-within:hidden"
          }`}
        >
          {relativeTime(updatedAt, now)}
        </time>
      </Tooltip>
      <span className={areShown ? "flex" : "hidden group-hover:flex group-focus-within:flex"}>
        <ArchiveButton
          isArchived={archived}
          tabIndex={tabIndex}
          onArmedChange={setIsArmed}
          onToggle={() => void toggleArchive(id).then(focusNextRow)}
        />
        <Menu
          align="end"
          onOpenChange={setIsMenuOpen}
          trigger={<IconButton size="small" tabIndex={tabIndex} label="更多操作" icon={<Ellipsis />} />}
        >
          {children}
        </Menu>
      </span>
    </>
  );
}
