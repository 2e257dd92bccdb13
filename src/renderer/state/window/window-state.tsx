import { useStore } from "jotai";
import { useEffect } from "react";
import { followAccount } from "../account/account";
import { followAutomations } from "../automations";
import { takeImportedDrafts } from "../backup/imported-drafts";
import { agentListStatusAtom } from "../agents/session-list";
import { followCoreTarget, type Store } from "../core-target/core-target-atoms";
import { followGoalNews } from "../goals/goal-news";
import { keepDrafts } from "../sessions/keep-drafts";
import { followPlanning } from "../planning/planning-lists";
import { restoreSessions } from "../sessions/restore-sessions";
import { sessionRestoreStatusAtom } from "../sessions/session-atoms";
import { followDrafts } from "../previews/text-drafts";
import { followPlugins } from "../plugins/plugins";
import { keepScratchPad } from "../scratch-pad/scratch-pad";
import { followUserProfile } from "../user-profile";
import { joinWindows } from "./window-sessions";
import { nameWindow } from "./window-title";

/** Shows nothing; while it is there the window has its conversations, tabs and notes, and the host knows
 * what it shows. */
export function WindowState() {
  const store = useStore();
  useEffect(() => {
    const ends = [
      joinWindows(store),
      restoreSessions(store),
      followCoreTarget(store),
      keepScratchPad(store),
      keepDrafts(store, "chat"),
      keepDrafts(store, "agent"),
      followDrafts(),
      takeImportedDrafts(store),
      nameWindow(store),
      followUserProfile(store),
      followAccount(store),
      followPlugins(store),
      afterSessions(store, () => [followPlanning(store), followAutomations(store), followGoalNews(store)]),
    ];
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}

/** What other pages show may be much after some years, and the tabs and lists of this one would wait for it. */
function afterSessions(store: Store, follow: () => (() => void)[]): () => void {
  let ends: (() => void)[] | undefined;
  const statuses = [sessionRestoreStatusAtom, agentListStatusAtom];
  function begin(): void {
    if (!ends && statuses.every((status) => store.get(status) !== "loading")) ends = follow();
  }
  const releases = statuses.map((status) => store.sub(status, begin));
  begin();
  return () => [...releases, ...(ends ?? [])].forEach((end) => end());
}
