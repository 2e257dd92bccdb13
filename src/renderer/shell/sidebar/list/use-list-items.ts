import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { sessionListAtoms, type SessionType } from "../../../state";
import { agentWorkspacesAtom, workingSessionsAtom } from "../../../state/agents";
import { extraCountsAtom, foldedWorkspaceIdsAtom } from "../sidebar-atoms";
import { itemsByDate, itemsByWorkspace, type ListItem } from "./list-items";

/** Agent sessions stand under their workspaces; conversations, and all that is archived, under their days. */
export function useListItems(type: SessionType, isArchive: boolean, now: number): ListItem[] {
  const sessions = useAtomValue(sessionListAtoms[type]);
  const workspaces = useAtomValue(agentWorkspacesAtom);
  const foldedIds = useAtomValue(foldedWorkspaceIdsAtom);
  const extraCounts = useAtomValue(extraCountsAtom);
  const working = useAtomValue(workingSessionsAtom);
  return useMemo(() => {
    const shown = sessions.filter(({ archived = false, draft }) => archived === isArchive && !draft);
    return type === "agent" && !isArchive
      ? itemsByWorkspace(shown, workspaces, { foldedIds, extraCounts, working })
      : itemsByDate(shown, new Date(now));
  }, [type, isArchive, now, sessions, workspaces, foldedIds, extraCounts, working]);
}
