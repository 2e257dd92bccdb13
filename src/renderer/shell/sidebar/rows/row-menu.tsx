/*
 * Builds the entries of one row's menu from the session and from what the caller passes in. The
 * window entries need `onGoToWindow` and the closing entries need `tab`; flags read from the
 * session disable or relabel the rest. Changes to the session itself go through the functions of
 * `useSessionActions`, whereas renaming and moving only write an id into an atom and leave the
 * work to whoever reads it. Archiving is the one entry with a second step: when its promise
 * resolves, `focusNextRow` takes up the focus if the row that held it is gone.
 */
import { useAtomValue, useSetAtom } from "jotai";
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  Circle,
  CircleCheck,
  CopyX,
  FolderInput,
  ListX,
  PencilLine,
  Pin,
  PinOff,
  Sparkles,
  SquareArrowDownLeft,
  Trash2,
  X,
} from "lucide-react";
import { MenuDivider, MenuItem } from "../../../ui/menu";
import { moveSessionHere, type ListedSession, type SessionType } from "../../../state";
import { shortcutOf } from "../../../state/keys";
import { sessionKinds } from "../../session-kinds";
import { movedSessionIdAtom, regeneratingTitleIdsAtom, renamedRowAtom, type ListName } from "../sidebar-atoms";
import { useSessionActions } from "./session-actions";
import { focusNextRow } from "./row-focus";

/** For rows that stand for a tab. */
export interface TabClosing {
  close(): void;
  /** Missing when there are no others. */
  closeOthers?(): void;
  closeAll(): void;
}

interface RowMenuProps {
  list: ListName;
  type: SessionType;
  session: ListedSession;
  isActive: boolean;
  tab?: TabClosing;
  /** Given while another window shows the session. */
  onGoToWindow?(): void;
}

/** The entries of a row's context menu and of its "更多操作". */
export function RowMenu({ list, type, session, isActive, tab, onGoToWindow }: RowMenuProps) {
  // A draft loses pinning, a new title, the unread mark, moving and archiving, but can still be
  // renamed and deleted.
  const { id, pinned, archived, draft, completedButUnconfirmed: isUnread } = session;
  const { noun } = sessionKinds[type];
  // These stand and go with their parent.
  const isBeneath = Boolean(session.parentSessionId ?? session.explorationParentSessionId);
  // Both ids are needed here. A branch that has only `explorationParentSessionId` cannot be
  // pinned, yet it can be moved to another workspace.
  const isDelegated = Boolean(session.sourceDelegationId && session.parentSessionId);
  const { togglePin, toggleArchive, regenerateTitle, setUnread, askToDelete } = useSessionActions(type);
  // While the id is in this list the title entry is disabled, so a second request cannot be
  // started from this menu.
  const isRegenerating = useAtomValue(regeneratingTitleIdsAtom).includes(id);
  // Takes the list along with the id, because one session can have a row in more than one list and
  // only one of them is to become a field.
  const rename = useSetAtom(renamedRowAtom);
  const askToMove = useSetAtom(movedSessionIdAtom);
  // Key hints stand only in the menu of the active row; elsewhere `undefined` leaves the entry
  // without one.
  const keysOf = (shortcut: Parameters<typeof shortcutOf>[0]) => (isActive ? shortcutOf(shortcut).keys : undefined);
  return (
    <>
      {onGoToWindow && (
        <>
          <MenuItem icon={<AppWindow />} onSelect={onGoToWindow}>
            前往所在窗口
          </MenuItem>
          <MenuItem icon={<SquareArrowDownLeft />} onSelect={() => void moveSessionHere({ type, sessionId: id })}>
            移到此窗口
          </MenuItem>
        </>
      )}
      {tab && (
        <>
          <MenuItem icon={<X />} keys={keysOf("close-tab")} onSelect={tab.close}>
            关闭
          </MenuItem>
          {tab.closeOthers && (
            <MenuItem icon={<CopyX />} onSelect={tab.closeOthers}>
              关闭其他
            </MenuItem>
          )}
          <MenuItem icon={<ListX />} onSelect={tab.closeAll}>
            关闭所有
          </MenuItem>
          <MenuDivider />
        </>
      )}
      {/* A draft is in no list yet, and has said nothing. */}
      <MenuItem disabled={draft || isBeneath} icon={pinned ? <PinOff /> : <Pin />} onSelect={() => void togglePin(id)}>
        {pinned ? "取消置顶" : `置顶${noun}`}
      </MenuItem>
      <MenuItem icon={<PencilLine />} keys={keysOf("rename-item")} onSelect={() => rename({ list, id })}>
        重命名
      </MenuItem>
      <MenuItem icon={<Sparkles />} disabled={isRegenerating || draft} onSelect={() => void regenerateTitle(id)}>
        {isRegenerating ? "正在生成标题…" : "重新生成标题"}
      </MenuItem>
      {type === "agent" && (
        <MenuItem
          disabled={draft}
          icon={isUnread ? <CircleCheck /> : <Circle />}
          onSelect={() => void setUnread(id, !isUnread)}
        >
          {isUnread ? "确认已读" : "标记为未读"}
        </MenuItem>
      )}
      {type === "agent" && (
        <MenuItem disabled={draft || isDelegated} icon={<FolderInput />} onSelect={() => askToMove(id)}>
          迁移到其他工作区
        </MenuItem>
      )}
      <MenuItem
        disabled={draft}
        icon={archived ? <ArchiveRestore /> : <Archive />}
        onSelect={() => void toggleArchive(id).then(focusNextRow)}
      >
        {archived ? "取消归档" : "归档"}
      </MenuItem>
      <MenuDivider />
      <MenuItem tone="danger" icon={<Trash2 />} keys={keysOf("delete-item")} onSelect={() => askToDelete(id)}>
        删除{noun}
      </MenuItem>
    </>
  );
}
