import { useStore } from "jotai";
import { useRef } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { splitDisplayPath } from "../lib/display-path";
import { useOnLeaving } from "../lib/use-on-leaving";
import { agentStateOf } from "../state/agents";

/**
 * Finds the file that a session means by a path: where the path says, and a relative one otherwise by its name in the
 * session's folders. A search ends with the view that asked.
 */
export function useFileLocator(sessionId: string): (path: string, name: string) => Promise<string | undefined> {
  const store = useStore();
  const searching = useRef<string>(undefined);
  useOnLeaving(() => void (searching.current && desktopAPI.cancelFileSearch(searching.current).catch(() => {})));

  return async (path, name) => {
    const isRelative = splitDisplayPath(path).root === "";
    const workspaceId = store.get(agentStateOf(sessionId).record)?.workspaceId;
    const base = isRelative && workspaceId && (await desktopAPI.getAgentSessionPath(workspaceId, sessionId));
    const meant = base ? base + splitDisplayPath(base).separator + path : path;
    const { files, directories } = await desktopAPI.checkPathsType([meant]);
    if (files.length + directories.length > 0) return meant;
    if (!isRelative) return undefined;

    const requestId = (searching.current = crypto.randomUUID());
    const { candidate, error } = await desktopAPI.searchFileCandidate({
      sessionId,
      requestId,
      targetName: name,
      mode: "simple",
    });
    searching.current = undefined;
    if (error) throw new Error(error);
    return candidate?.path;
  };
}
