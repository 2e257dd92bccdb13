import { isCoreSessionId } from "@riziro/shared/core-target";
import { atom, useAtom, useAtomValue } from "jotai";
import { useEffect, useMemo, useState } from "react";
import {
  currentSessionIdAtom,
  isColleaguesEmpty,
  sessionListAtoms,
  type ListedSession,
  type SessionType,
} from "../../../state";
import { agentDraftsAtom, agentSessionsByIdAtom, workingSessionsAtom } from "../../../state/agents";
import { extraCountsAtom, foldedWorkspaceIdsAtom, openFamiliesAtom } from "../sidebar-atoms";
import { sortedWorkspacesAtom } from "../workspaces/workspace-order";
import { itemsByDate, itemsByWorkspace, type ListItem } from "./list-items";

/** The parent of the child that is in front. */
const parentInFrontAtom = atom((get) => {
  const session = get(agentSessionsByIdAtom).get(get(currentSessionIdAtom) ?? "");
  return session?.sourceDelegationId ? session.parentSessionId : undefined;
});

/** A Core has one draft for each workspace, and nobody could go back to its words once there is another session. */
const writtenOnCoresAtom = atom((get) => [...get(agentDraftsAtom).keys()].filter(isCoreSessionId).join("\n"));

/**
 * The session in front, when it was archived before somebody came to it: a search finds such ones too, and nobody wonders
 * where they are. Who archives the one in front sees it leave the list.
 */
function useArchivedInFront(session: ListedSession | undefined): string | undefined {
  const [seen, setSeen] = useState<{ id?: string; isArchived: boolean }>({ isArchived: false });
  if (!session) return undefined;
  const isArchived = session.archived === true && (seen.id !== session.id || seen.isArchived);
  if (seen.id !== session.id || seen.isArchived !== isArchived) setSeen({ id: session.id, isArchived });
  return isArchived ? session.id : undefined;
}

/** Agent sessions stand under their workspaces; conversations and archived sessions under their days. */
export function useListItems(type: SessionType, isArchive: boolean, now: number): ListItem[] {
  const sessions = useAtomValue(sessionListAtoms[type]);
  const workspaces = useAtomValue(sortedWorkspacesAtom);
  const foldedIds = useAtomValue(foldedWorkspaceIdsAtom);
  const extraCounts = useAtomValue(extraCountsAtom);
  const working = useAtomValue(workingSessionsAtom);
  const [openFamilies, chooseFamilies] = useAtom(openFamiliesAtom);
  const parentInFront = useAtomValue(parentInFrontAtom);
  const writtenOnCores = useAtomValue(writtenOnCoresAtom);
  const currentId = useAtomValue(currentSessionIdAtom);
  const inFront = parentInFront ?? currentId;
  const archivedInFront = useArchivedInFront(sessions.find(({ id }) => id === inFront));
  // The row of a child would vanish under the person's eyes as soon as its work is done.
  useEffect(() => {
    if (parentInFront) chooseFamilies((chosen) => ({ [parentInFront]: true, ...chosen }));
  }, [parentInFront, chooseFamilies]);
  return useMemo(() => {
    const archivedIds = new Set(sessions.flatMap(({ id, archived }) => (archived ? [id] : [])));
    // Children go where their parent is.
    const isArchived = ({ id, sourceDelegationId, parentSessionId }: ListedSession) =>
      archivedIds.has(id) || Boolean(sourceDelegationId && archivedIds.has(parentSessionId ?? ""));
    const isWanted = (each: ListedSession, wanted: boolean) =>
      isArchived(each) === wanted || (!isArchive && each.id === archivedInFront);
    const written = new Set(writtenOnCores.split("\n"));
    const isShown = (each: ListedSession) => written.has(each.id) || !(each.draft || isColleaguesEmpty(each));
    const listed = (wanted: boolean) => sessions.filter((each) => isWanted(each, wanted) && isShown(each));
    const layout = { isArchive, foldedIds, inFront, extraCounts, working, openFamilies };
    return [
      ...(type === "agent" ? itemsByWorkspace(listed(false), workspaces, layout) : []),
      ...(type === "chat" || isArchive ? itemsByDate(listed(isArchive), new Date(now), layout) : []),
      ...(archivedIds.size > 0 && !isArchive
        ? [{ kind: "archived", id: "archived", count: archivedIds.size } as const]
        : []),
    ];
  }, [
    type,
    isArchive,
    now,
    sessions,
    workspaces,
    foldedIds,
    inFront,
    archivedInFront,
    extraCounts,
    working,
    openFamilies,
    writtenOnCores,
  ]);
}
