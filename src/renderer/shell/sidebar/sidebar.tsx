import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { WidthHandle } from "../../ui/width-handle";
import { useShortcut } from "../../state/keys";
import { appModeAtom, currentSessionIdAtom, switchToMode } from "../../state";
import { DeleteConfirmation } from "./delete-confirmation";
import { ListDrawer } from "./list-drawer";
import { ListPanel } from "./list-panel";
import { useNewSession } from "./new-session";
import { Rail } from "./rail";
import { useSessionActions } from "./rows/session-actions";
import { rowAt } from "./rows/row-focus";
import { SearchDialog } from "./search/search-dialog";
import { isNarrowAtom, listWidthAtom, renamedRowAtom, searchOpenAtom, sidebarCollapsedAtom } from "./sidebar-atoms";
import { useSidebarNavigation } from "./sidebar-navigation";
import { MoveSessionDialog } from "./workspaces/move-session-dialog";
import { NewProjectDialog } from "./workspaces/new-project-dialog";
import { ProjectRequestsDialog } from "./workspaces/project-requests-dialog";

/** A narrow rail that always stays, and beside it the list of sessions, which the user can put away. */
export function Sidebar() {
  const isCollapsed = useAtomValue(sidebarCollapsedAtom);
  const isNarrow = useAtomValue(isNarrowAtom);
  const [width, setWidth] = useAtom(listWidthAtom);
  useSidebarShortcuts();
  useSidebarNavigation();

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
      <MoveSessionDialog />
      <ProjectRequestsDialog />
    </nav>
  );
}

function useSidebarShortcuts(): void {
  const [isCollapsed, setIsCollapsed] = useAtom(sidebarCollapsedAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const rename = useSetAtom(renamedRowAtom);
  const currentId = useAtomValue(currentSessionIdAtom);
  const createSession = useNewSession();
  const store = useStore();
  const mode = useAtomValue(appModeAtom);
  const { askToDelete } = useSessionActions(mode);

  /** The row with the focus, else the open session. */
  const findMeant = () =>
    rowAt(document.activeElement) ?? (currentId === null ? undefined : { list: "open" as const, id: currentId });

  useShortcut("toggle-sidebar", () => setIsCollapsed(!isCollapsed));
  useShortcut("toggle-mode", () => void switchToMode(store, mode === "chat" ? "agent" : "chat"));
  useShortcut("new-session", createSession);
  useShortcut("global-search", () => setSearchOpen(true));
  useShortcut("rename-item", () => !isCollapsed && rename(findMeant() ?? null));
  useShortcut("delete-item", () => {
    const meant = findMeant();
    if (meant) askToDelete(meant.id);
  });
}
