import type { NotedPlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { agentListStatusAtom } from "../agents/session-list";
import { agentWorkspacesAtom, currentWorkspaceIdAtom } from "../agents/workspaces";
import type { Store } from "../core-target/core-target-atoms";
import { tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import type { SessionType } from "../tabs/tab-record";
import { activateTab } from "./activate-tab";
import { createSession } from "./create-session";
import { openSession } from "./open-session";
import { isColleaguesEmpty } from "./begun-here";
import { sessionListAtoms, sessionRestoreStatusAtom } from "./session-atoms";

interface ModeSwitch {
  /** Where the person has asked for it. */
  place: NotedPlace;
  /** Nothing more is opened once it says no. */
  isWanted?: () => boolean;
  /** A new session in the current workspace is preferred to an old one in another. */
  staysInWorkspace?: boolean;
}

/**
 * Puts a session of the mode in front: the tab that was used last, else the newest session that no other window shows,
 * else a new one.
 */
export async function switchToMode(
  store: Store,
  mode: SessionType,
  { place, isWanted = () => true, staysInWorkspace = false }: ModeSwitch,
): Promise<void> {
  const statuses = [store.get(sessionRestoreStatusAtom), mode === "agent" && store.get(agentListStatusAtom)];
  if (statuses.includes("error")) return void toast.error("Core 会话加载失败，请检查连接后重试");
  if (statuses.includes("loading")) return void toast.error("正在加载 Core 会话，请稍候");

  const tabs = store.get(tabsAtom).filter(({ type }) => type === mode);
  const [lastUsed = tabs[0]] = store
    .get(tabMruAtom)
    .flatMap((key) => tabs.filter(({ sessionId }) => sessionId === key));
  if (lastUsed) return activateTab(store, lastUsed);

  const currentWorkspaceId = store.get(currentWorkspaceIdAtom);
  const putAwayIds = store.get(agentWorkspacesAtom).flatMap(({ id, archived }) => (archived ? [id] : []));
  for (const session of store.get(sessionListAtoms[mode])) {
    const { id, title, archived, draft, workspaceId } = session;
    if (isColleaguesEmpty(session)) continue;
    if (archived || draft || putAwayIds.includes(workspaceId ?? "")) continue;
    if (mode === "agent" && staysInWorkspace && workspaceId !== currentWorkspaceId) continue;
    if (!isWanted() || (await openSession(store, { type: mode, sessionId: id, title }, place, false)) !== "other")
      return;
  }
  if (isWanted()) await createSession(store, mode, place);
}
