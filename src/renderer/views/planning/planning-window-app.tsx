/*
 * Is the root of the planning window: it names the page, tells the window that it is ready, starts
 * the followers that keep the shared atoms current, and shows `PlanningView`. The section lives in
 * `windowSectionAtom`, so the view gets both its value and its setter from there. Workspaces and
 * sessions are loaded separately, once there is a connection.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { agentSessionsAtom, agentWorkspacesAtom } from "../../state/agents";
import { followAutomations } from "../../state/automations";
import { ChannelCatalog } from "../../state/channels/channel-catalog";
import { connectionAtom, followCoreTarget, ownerAtom, type Store } from "../../state/core-target/core-target-atoms";
import { followGoals } from "../../state/goals/goals";
import { followPlanning } from "../../state/planning/planning-lists";
import { nameWindow } from "../../state/window/window-title";
import { PlanningView, windowSectionAtom } from "./planning-view";

/** All of the planning window's page. */
export function PlanningWindowApp() {
  const store = useStore();
  const [section, setSection] = useAtom(windowSectionAtom);
  // Serves as the key of `PlanningView`: another owner mounts the view anew, so no component state
  // of the former one is carried over. The section survives, as it is kept in an atom.
  const owner = useAtomValue(ownerAtom);
  const connection = useAtomValue(connectionAtom);
  useEffect(() => {
    document.title = "Riziro · 规划中心";
    window.dispatchEvent(new Event("riziro:page-ready"));
    const follows = [followCoreTarget, followPlanning, followAutomations, followGoals, nameWindow];
    const ends = follows.map((follow) => follow(store));
    // Each follower hands back its own end, and all of them run when the page goes or the store
    // changes.
    return () => ends.forEach((end) => end());
  }, [store]);
  // Without a connection nothing is asked for. A changed connection first removes the old focus
  // listener and then loads again.
  useEffect(() => (connection === null ? undefined : followWorkspaces(store)), [store, connection]);
  return (
    <>
      <ChannelCatalog />
      <div className="h-full bg-card">
        <PlanningView key={owner} section={section} onSection={setSection} />
      </div>
    </>
  );
}

/** Where automations can work. This window shows no sessions, so it only needs them as they were when it opened. */
function followWorkspaces(store: Store): () => void {
  // Both lists must arrive before either atom is set. If one request fails, the atoms keep what
  // they had and the next focus tries again.
  const load = () =>
    void Promise.all([desktopAPI.listAgentWorkspaces(), desktopAPI.listAgentSessions()]).then(
      ([workspaces, sessions]) => {
        store.set(agentWorkspacesAtom, workspaces);
        store.set(agentSessionsAtom, sessions);
      },
      (error: unknown) => console.error("[规划中心] 工作区加载失败:", error),
    );
  load();
  window.addEventListener("focus", load);
  return () => window.removeEventListener("focus", load);
}
