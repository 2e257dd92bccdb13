/*
 * Renders a workspace's menu entries from its state: what it offers depends on whether the
 * workspace is archived, is a project folder, or is the default one. Renaming and looking at a
 * project's requests only set an atom in the store, and other components act on it; relocating,
 * archiving, moving and deleting call shared actions. The ordering entries sit in a component of
 * their own, so the sort atoms are read only while those entries are mounted.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useStore } from "jotai";
import {
  Archive,
  ArchiveRestore,
  ArrowDown,
  ArrowUp,
  ArrowUpDown,
  FolderMinus,
  FolderSearch,
  PencilLine,
  Plus,
  ShieldCheck,
  Trash2,
} from "lucide-react";
import { isProjectFolder, relocateProject, reviewedProjectIdAtom } from "../../../state/agents";
import { MenuChoice, MenuDivider, MenuItem, SubMenu } from "../../../ui/menu";
import { useNewSession } from "../new-session";
import { renamedRowAtom } from "../sidebar-atoms";
import { askToDeleteWorkspace, isDefaultWorkspace, moveWorkspace, toggleWorkspaceArchive } from "./workspace-actions";
import { sortedWorkspacesAtom, workspaceSortModeAtom, workspaceSortModes } from "./workspace-order";

/** The entries of a workspace's context menu and of its "更多操作". */
export function WorkspaceMenu({ workspace, rowId }: { workspace: AgentWorkspace; rowId: string }) {
  // An archived workspace loses the entries for a new session and for ordering, but keeps renaming
  // and, unless it is the default one, the entry that takes it back out.
  const { id, archived } = workspace;
  const store = useStore();
  const newSession = useNewSession(id);
  return (
    <>
      {!archived && (
        <MenuItem icon={<Plus />} onSelect={newSession}>
          新建会话
        </MenuItem>
      )}
      <MenuItem icon={<PencilLine />} onSelect={() => store.set(renamedRowAtom, { list: "all", id: rowId })}>
        重命名
      </MenuItem>
      {isProjectFolder(workspace) && (
        <>
          <MenuItem icon={<FolderSearch />} onSelect={() => void relocateProject(store, id)}>
            重新定位项目…
          </MenuItem>
          <MenuItem icon={<ShieldCheck />} onSelect={() => store.set(reviewedProjectIdAtom, id)}>
            项目的请求…
          </MenuItem>
        </>
      )}
      {!archived && <OrderEntries id={id} />}
      {!isDefaultWorkspace(workspace) && (
        <>
          <MenuDivider />
          <MenuItem
            icon={archived ? <ArchiveRestore /> : <Archive />}
            onSelect={() => toggleWorkspaceArchive(workspace)}
          >
            {archived ? "取出项目" : "收纳项目"}
          </MenuItem>
          {isProjectFolder(workspace) ? (
            <MenuItem icon={<FolderMinus />} onSelect={() => askToDeleteWorkspace(store, workspace)}>
              从 Riziro 移除
            </MenuItem>
          ) : (
            <MenuItem tone="danger" icon={<Trash2 />} onSelect={() => askToDeleteWorkspace(store, workspace)}>
              删除项目
            </MenuItem>
          )}
        </>
      )}
    </>
  );
}

/**
 * Finds the neighbours in the order now on screen, so a move up or down is expressed as before or
 * after a visible workspace and not as an index.
 */
function OrderEntries({ id }: { id: string }) {
  const store = useStore();
  const [mode, setMode] = useAtom(workspaceSortModeAtom);
  // Archived workspaces are left out, or a move could land next to one of them and seem to do
  // nothing among the others.
  const ids = useAtomValue(sortedWorkspacesAtom).flatMap((each) => (each.archived ? [] : [each.id]));
  // A single workspace has nowhere to go, and the choice of sorting would change nothing either.
  if (ids.length < 2) return null;
  // At the ends the index runs out and gives undefined, which disables the entry: in a, b, c the
  // first has above = ids[-1], while b gets a and c.
  const above = ids[ids.indexOf(id) - 1];
  const below = ids[ids.indexOf(id) + 1];
  return (
    <>
      <MenuDivider />
      <MenuItem
        icon={<ArrowUp />}
        disabled={!above}
        onSelect={() => moveWorkspace(store, id, { id: above!, position: "before" })}
      >
        上移
      </MenuItem>
      <MenuItem
        icon={<ArrowDown />}
        disabled={!below}
        onSelect={() => moveWorkspace(store, id, { id: below!, position: "after" })}
      >
        下移
      </MenuItem>
      <SubMenu label="项目排序" icon={<ArrowUpDown />}>
        <MenuChoice value={mode} options={workspaceSortModes} onChange={(chosen) => setMode(chosen)} />
      </SubMenu>
    </>
  );
}
