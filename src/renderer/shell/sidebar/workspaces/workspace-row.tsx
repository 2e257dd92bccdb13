/*
 * Draws the rows of the sidebar list that belong to a workspace: its heading, and the row that
 * shows more of its sessions or fewer. The heading gets its folded state and status from the list
 * item and sends changes back through store actions, keeping only the open state of its menu for
 * itself. While it is being renamed, an input row takes its place. The second row changes a count
 * per workspace, which is shared through an atom.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { ChevronDown, ChevronRight, Ellipsis, FolderOpen, Plus, TriangleAlert } from "lucide-react";
import { useState, type KeyboardEvent } from "react";
import { ActionItems } from "../../../controls/actions";
import { currentWorkspaceIdAtom, useProjectStatus } from "../../../state/agents";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, Menu } from "../../../ui/menu";
import { Tooltip } from "../../../ui/tooltip";
import { StatusMark } from "../../tabs";
import type { ListItem } from "../list/list-items";
import { newSession } from "../new-session";
import { QuietRow } from "../rows/quiet-row";
import { RenamedRow } from "../rows/renamed-row";
import type { RowDrag } from "../../../ui/row-drag";
import { extraCountsAtom } from "../sidebar-atoms";
import { chooseWorkspace, renameWorkspace, setFolded } from "./change-workspace";
import { workspaceActions } from "./workspace-actions";

/** So many more sessions each click shows. */
const MORE_STEP = 20;

interface WorkspaceRowProps {
  /**
   * Narrows the list's union to its workspace items, so the row can read workspace, isFolded and
   * status without checking the kind.
   */
  item: Extract<ListItem, { kind: "workspace" }>;
  /**
   * The list has one row in the tab order at a time; the other rows take tabIndex -1.
   */
  isStop: boolean;
  isRenaming: boolean;
  drag: RowDrag;
}

/** Heads a workspace's sessions. A click chooses the workspace; on the chosen one it folds and unfolds. */
export function WorkspaceRow({ item, isStop, isRenaming, drag }: WorkspaceRowProps) {
  const { workspace, isFolded, status } = item;
  const { id, name, archived, rootPath } = workspace;
  // True when the project's folder cannot be found; the row then shows a warning in place of the
  // folder icon, and the tooltip says which path is meant.
  const { isAway } = useProjectStatus(workspace);
  const store = useStore();
  const isCurrent = useAtomValue(currentWorkspaceIdAtom) === id;
  // Keeps the buttons at the end of the row displayed while the menu is open, when pointer and
  // focus may both have left the row.
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const tabIndex = isStop ? 0 : -1;

  // This return has to stay below the hooks, as React needs the same hooks in the same order on
  // each render.
  if (isRenaming) {
    const save = (wanted: string) => renameWorkspace(store, id, wanted);
    return (
      <div className="pt-1">
        <RenamedRow list="all" id={item.id} label="项目名称" title={name} save={save} />
      </div>
    );
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Right only unfolds and left only folds; a key that would change nothing passes on to the
    // handlers further up. So do combinations with Alt.
    if (event.altKey || event.key !== (isFolded ? "ArrowRight" : "ArrowLeft")) return;
    event.preventDefault();
    setFolded(store, id, !isFolded);
  }
  // One element serves both the context menu and the button's menu, so the two offer the same
  // actions.
  const menu = <ActionItems actions={workspaceActions} subject={{ store, workspace }} />;
  const row = (
    <div
      data-row
      {...(!archived && { ...drag.handleOf(id), ...drag.targetOf(id) })}
      className={`group relative mt-1 flex h-8 items-center rounded-md pr-1 text-control transition-colors hover:bg-hover ${drag.draggedId === id ? "opacity-40" : ""}`}
    >
      <IconButton
        size="small"
        tabIndex={-1}
        data-project-collapse
        label={isFolded ? `展开 ${name}` : `收起 ${name}`}
        tooltip={isFolded ? "展开" : "收起"}
        icon={isFolded ? <ChevronRight /> : <ChevronDown />}
        onClick={() => setFolded(store, id, !isFolded)}
      />
      <Tooltip side="right" text={isAway ? `找不到项目文件夹 ${rootPath ?? ""}` : rootPath}>
        <button
          type="button"
          tabIndex={tabIndex}
          data-row-id={item.id}
          data-riziro-navigation-item="project"
          aria-expanded={!isFolded}
          aria-current={isCurrent ? "location" : undefined}
          onKeyDown={onKeyDown}
          onClick={() => (isCurrent || archived ? setFolded(store, id, !isFolded) : chooseWorkspace(store, id))}
          className={`-ml-1 flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pl-1 text-left font-medium focus-visible:-outline-offset-2 ${isCurrent ? "" : "text-muted-foreground"}`}
        >
          <span className="min-w-0 one-line">{name}</span>
          {isAway ? (
            <TriangleAlert role="img" aria-label="找不到项目文件夹" className="size-3.5 shrink-0 text-warning" />
          ) : (
            rootPath && <FolderOpen aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
          )}
          <StatusMark type="agent" status={status} />
        </button>
      </Tooltip>
      <span className={isMenuOpen ? "flex" : "hidden group-hover:flex group-focus-within:flex"}>
        {!archived && (
          <IconButton
            size="small"
            tabIndex={tabIndex}
            label="在此项目中新建会话"
            icon={<Plus />}
            onClick={() => void newSession(store, id)}
          />
        )}
        <Menu
          align="end"
          onOpenChange={setIsMenuOpen}
          trigger={<IconButton size="small" tabIndex={tabIndex} label="更多操作" icon={<Ellipsis />} />}
        >
          {menu}
        </Menu>
      </span>
      {drag.lineAt(id)}
    </div>
  );
  // Wraps the whole row, so a right click on the buttons or the free space opens the menu too.
  return <ContextMenu trigger={row}>{menu}</ContextMenu>;
}

/**
 * One row with two roles: while sessions are hidden it asks for more, and once none are it takes
 * the list back to its first length.
 */
export function MoreSessionsRow({ item, isStop }: { item: Extract<ListItem, { kind: "more" }>; isStop: boolean }) {
  const { id, workspaceId, hiddenCount } = item;
  const setCounts = useSetAtom(extraCountsAtom);
  // With 45 hidden and no count yet, a click stores 20 and the next one 40. When hiddenCount is 0
  // the click stores 0, which drops all the extra rows at once.
  const change = () =>
    setCounts((counts) => ({ ...counts, [workspaceId]: hiddenCount > 0 ? (counts[workspaceId] ?? 0) + MORE_STEP : 0 }));
  return (
    <QuietRow id={id} isStop={isStop} onClick={change}>
      {hiddenCount > 0 ? `显示更多（${hiddenCount}）` : "收起"}
    </QuietRow>
  );
}
