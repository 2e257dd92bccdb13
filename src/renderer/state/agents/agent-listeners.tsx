/*
 * Starts the window's agent listeners on the current store when the component mounts, and ends
 * them when it unmounts or gets another store.
 */
import { useStore } from "jotai";
import { useEffect } from "react";
import { followPreviews } from "../previews/follow-previews";
import { followCapabilities } from "./capabilities";
import { openChildTabs } from "./child-tabs";
import { followAgentLists } from "./follow-lists";
import { followRuns } from "./follow-runs";
import { clearSeenRequests, followNoticeClicks, tellOfHiddenRequests } from "./run-notices";
import { followReading, syncBadge } from "./unread";

/** Shows nothing; while it is there the window knows the agent sessions, and hears their runs in whichever tab. */
export function GlobalAgentListeners() {
  const store = useStore();
  useEffect(() => {
    const listeners = [
      followAgentLists,
      followRuns,
      followReading,
      followPreviews,
      syncBadge,
      followNoticeClicks,
      clearSeenRequests,
      tellOfHiddenRequests,
      followCapabilities,
      openChildTabs,
    ];
    // Each starter has to return its own end function. One that returned nothing would make the
    // cleanup below throw and leave those after it running.
    const ends = listeners.map((start) => start(store));
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}
