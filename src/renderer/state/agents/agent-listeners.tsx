import { useStore } from "jotai";
import { useEffect } from "react";
import { followPreviews } from "../previews/follow-previews";
import { followAgentLists } from "./follow-lists";
import { followRuns } from "./follow-runs";
import { followNoticeClicks } from "./run-notices";
import { followReading, syncBadge } from "./unread";

/** Shows nothing; while it is there the window knows the agent sessions, and hears their runs in whichever tab. */
export function GlobalAgentListeners() {
  const store = useStore();
  useEffect(() => {
    const ends = [followAgentLists, followRuns, followReading, syncBadge, followNoticeClicks, followPreviews].map(
      (start) => start(store),
    );
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}
