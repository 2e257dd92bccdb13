import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { sessionListAtoms, type ListedSession, type SessionType } from "../../../state";
import { workingSessionsAtom } from "../../../state/agents";
import { extraCountsAtom, foldedWorkspaceIdsAtom, openFamiliesAtom } from "../sidebar-atoms";
import { sortedWorkspacesAtom } from "../workspaces/workspace-order";
import { itemsByDate, itemsByWorkspace, type ListItem } from "./list-items";

/** Agent sessions stand under their workspaces; conversations and archived sessions under their days. */
export function useListItems(type: SessionType, isArchive: boolean, now: number): ListItem[] {
  const sessions = useAtomValue(sessionListAtoms[type]);
  const workspaces = useAtomValue(sortedWorkspacesAtom);
  const foldedIds = useAtomValue(foldedWorkspaceIdsAtom);
  const extraCounts = useAtomValue(extraCountsAtom);
  const working = useAtomValue(workingSessionsAtom);
  const openFamilies = useAtomValue(openFamiliesAtom);
  return useMemo(() => {
    const archivedIds = new Set(sessions.flatMap(({ id, archived }) => (archived ? [id] : [])));
    // Children go where their parent is.
    const isArchived = ({ id, sourceDelegationId, parentSessionId }: ListedSession) =>
      archivedIds.has(id) || Boolean(sourceDelegationId && archivedIds.has(parentSessionId ?? ""));
    const listed = (wanted: boolean) => sessions.filter((each) => isArchived(each) === wanted && !each.draft);
    const layout = { isArchive, foldedIds, extraCounts, working, openFamilies };
    return [
      ...(type === "agent" ? itemsByWorkspace(listed(false), workspaces, layout) : []),
      ...(type === "chat" || isArchive ? itemsByDate(listed(isArchive), new Date(now), layout) : []),
      ...(archivedIds.size > 0 && !isArchive
        ? [{ kind: "archived", id: "archived", count: archivedIds.size } as const]
        : []),
    ];
  }, [type, isArchive, now, sessions, workspaces, foldedIds, extraCounts, working, openFamilies]);
}
