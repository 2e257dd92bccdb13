/*
 * Gathers the session ids of the open windows, leaving out this one by its id, into a set that
 * keeps its identity until the windows or the own id change.
 */
import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { openWindowsAtom, windowBootstrapAtom } from "../../../state";

/** Ids of the sessions that another window shows. */
export function useSessionsOfOtherWindows(): ReadonlySet<string> {
  const windows = useAtomValue(openWindowsAtom);
  const ownId = useAtomValue(windowBootstrapAtom)?.windowId;
  return useMemo(
    () =>
      new Set(
        windows.filter(({ id }) => id !== ownId).flatMap(({ sessions }) => sessions.map(({ sessionId }) => sessionId)),
      ),
    [windows, ownId],
  );
}
