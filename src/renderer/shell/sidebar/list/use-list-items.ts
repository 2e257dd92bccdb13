import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { sessionListAtoms, type SessionType } from "../../../state";
import { workingSessionsAtom } from "../../../state/agents";
import { extraCountsAtom, foldedWorkspaceIdsAtom } from "../sidebar-atoms";
import { sortedWorkspacesAtom } from "../workspaces/workspace-order";
import { itemsByDate, itemsByWorkspace, type ListItem } from "./list-items";

/** Agent sessions stand under their workspaces; conversations and archived sessions under their days. */
export function useListItems(type: SessionType, isArchive: boolean, now: number): ListItem[] {
  const sessions = useAtomValue(sessionListAtoms[type]);
  const workspaces = useAtomValue(sortedWorkspacesAtom);
  const foldedIds = useAtomValue(foldedWorkspaceIdsAtom);
  const extraCounts = useAtomValue(extraCountsAtom);
  const working = useAtomValue(workingSessionsAtom);
  return useMemo(() => {
    const listed = (wanted: boolean) => sessions.filter(({ archived = false, draft }) => archived === wanted && !draft);
    const layout = { isArchive, foldedIds, extraCounts, working };
    return [
      ...(type === "agent" ? itemsByWorkspace(listed(false), workspaces, layout) : []),
      ...(type === "chat" || isArchive ? itemsByDate(listed(isArchive), new Date(now)) : []),
    ];
  }, [type, isArchive, now, sessions, workspaces, foldedIds, extraCounts, working]);
}
