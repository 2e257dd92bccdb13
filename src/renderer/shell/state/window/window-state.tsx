import { useStore } from "jotai";
import { useEffect } from "react";
import { followCoreTarget } from "../core-target/core-target-atoms";
import { restoreSessions } from "../sessions/restore-sessions";
import { joinWindows } from "./window-sessions";

/** Shows nothing; while it is there the window has its conversations and tabs, and the host knows of them. */
export function WindowState() {
  const store = useStore();
  useEffect(() => {
    const ends = [joinWindows(store), restoreSessions(store), followCoreTarget(store)];
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}
