import { useStore } from "jotai";
import { useEffect } from "react";
import { followAccount } from "../account/account";
import { followAutomations } from "../automations/automations";
import { takeImportedDrafts } from "../backup/imported-drafts";
import { followCoreTarget } from "../core-target/core-target-atoms";
import { followGoalNews } from "../goals/goal-news";
import { keepDrafts } from "../sessions/keep-drafts";
import { followPlanning } from "../planning/planning-lists";
import { restoreSessions } from "../sessions/restore-sessions";
import { followPlugins } from "../plugins/plugins";
import { keepScratchPad } from "../scratch-pad/scratch-pad";
import { followUserProfile } from "../user-profile/user-profile";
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
      takeImportedDrafts(store),
      nameWindow(store),
      followUserProfile(store),
      followAccount(store),
      followPlanning(store),
      followAutomations(store),
      followGoalNews(store),
      followPlugins(store),
    ];
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}
