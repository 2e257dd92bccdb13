/*
 * Lays out the sidebar and binds its keys. The atoms for collapsed and narrow decide whether the
 * list is absent, lies in a drawer or stands beside the rail with a handle for its width. The
 * shortcuts write to the same atoms, so keys and layout stay in step. The keys for a single row
 * look up their target in the store through the row that has the focus.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { useActionKeys } from "../../controls/actions";
import { WidthHandle } from "../../ui/width-handle";
import { useShortcut, useToggleShortcut } from "../../state/keys";
import { appModeAtom, frontSessionIdAtom, sessionListAtoms, switchToMode, toFront, writeOnIn } from "../../state";
import { agentWorkspacesAtom } from "../../state/agents";
import { DeleteConfirmation } from "./delete-confirmation";
import { ListDrawer } from "./list-drawer";
import { workspaceRowId } from "./list/list-items";
import { ListPanel } from "./list-panel";
import { newSession } from "./new-session";
import { Rail } from "./rail";
import { rowAt, rowOf } from "./rows/row-focus";
import { sessionActions } from "./rows/session-actions";
import { SearchDialog } from "./search/search-dialog";
import { isNarrowAtom, listWidthAtom, searchOpenAtom, sidebarCollapsedAtom } from "./sidebar-atoms";
import { useSidebarNavigation } from "./sidebar-navigation";
import { MoveSessionDialog } from "./workspaces/move-session-dialog";
import { CoreFolderPicker } from "./workspaces/core-folder-picker";
import { NewProjectDialog } from "./workspaces/new-project-dialog";
import { ProjectRequestsDialog } from "./workspaces/project-requests-dialog";
import { workspaceActions } from "./workspaces/workspace-actions";

/** A narrow rail that always stays, and beside it the list of sessions, which the user can put away. */
export function Sidebar() {
  const isCollapsed = useAtomValue(sidebarCollapsedAtom);
  const isNarrow = useAtomValue(isNarrowAtom);
  // The stored width can be more than what is seen, because the column is capped at 40vw: 400
  // shows as at most 320 in a window 800 wide.
  const [width, setWidth] = useAtom(listWidthAtom);
  useSidebarShortcuts();
  useSidebarNavigation();

  // The dialogs stand outside the list's conditions, so that the search shortcut, for one, works
  // while the list is put away.
  return (
    <nav
      aria-label="侧边栏"
      data-riziro-sidebar
      className="relative flex shrink-0 border-r border-border modern:border-r-0"
    >
      <Rail />
      {!isCollapsed && isNarrow && (
        <ListDrawer>
          <ListPanel />
        </ListDrawer>
      )}
      {!isCollapsed && !isNarrow && (
        <div className="flex max-w-[40vw] min-w-0 flex-col border-l border-border" style={{ width }}>
          <ListPanel />
          <WidthHandle label="侧边栏宽度" edge="right" width={width} narrowest={200} widest={420} onChange={setWidth} />
        </div>
      )}
      <SearchDialog />
      <DeleteConfirmation />
      <NewProjectDialog />
      <CoreFolderPicker />
      <MoveSessionDialog />
      <ProjectRequestsDialog />
    </nav>
  );
}

/**
 * Has to be called from a component that stays mounted with the rail. Inside the list, the key
 * that opens the list would be gone whenever it is closed.
 */
function useSidebarShortcuts(): void {
  const [isCollapsed, setIsCollapsed] = useAtom(sidebarCollapsedAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const store = useStore();
  const mode = useAtomValue(appModeAtom);

  // On a page that covers the conversations isCollapsed is true, so the key then leads back to
  // them as well as opening the list.
  useToggleShortcut("toggle-sidebar", "侧边栏", !isCollapsed, () => setIsCollapsed(!isCollapsed));
  useShortcut(
    "toggle-mode",
    () =>
      void writeOnIn(
        store,
        toFront(store, (place) => switchToMode(store, mode === "chat" ? "agent" : "chat", { place })),
      ),
  );
  useShortcut("new-session", () => void newSession(store));
  useShortcut("global-search", () => setSearchOpen(true));

  // These keys mean the row with the focus, else the open session, while it is seen.
  useActionKeys(sessionActions, () => {
    // Read from the store when the target is asked for, without subscribing, so a change of the
    // front session does not render the sidebar again for this.
    const currentId = store.get(frontSessionIdAtom);
    const row = rowAt(document.activeElement) ?? (currentId === null ? undefined : rowOf(currentId));
    const session = store.get(sessionListAtoms[mode]).find(({ id }) => id === row?.id);
    // A focused row that is no session of this mode, such as that of a workspace, gives no target.
    // It does not fall back to the open session, because rowAt has already found a row.
    return row && session && { store, list: row.list, type: mode, session };
  });
  useActionKeys(workspaceActions, () => {
    const row = rowAt(document.activeElement);
    // Rows of workspaces carry an id made by workspaceRowId, so the comparison has to go through
    // it. Unlike above, only the focused row counts here.
    const workspace = store.get(agentWorkspacesAtom).find(({ id }) => workspaceRowId(id) === row?.id);
    return workspace && { store, workspace };
  });
}
