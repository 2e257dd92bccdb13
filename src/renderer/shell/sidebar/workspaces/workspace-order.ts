/*
 * Derives the displayed order of workspaces from the host's list, the remembered sort mode and the
 * sessions. The derived atom recomputes when one of these three changes, and sorting works on
 * copies.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { atom } from "jotai";
import { byName } from "../../../lib/by-name";
import { remembered } from "../../../lib/remembered";
import type { ListedSession } from "../../../state";
import { agentSessionsAtom, agentWorkspacesAtom } from "../../../state/agents";

export const workspaceSortModes = [
  { value: "manual", label: "手动排序" },
  { value: "recent", label: "最近使用" },
  { value: "name", label: "按名称" },
] as const;
type WorkspaceSortMode = (typeof workspaceSortModes)[number]["value"];

/**
 * A stored value counts only if it is one of the listed modes.
 */
export const workspaceSortModeAtom = remembered<WorkspaceSortMode>("riziro-workspace-sort", "manual", (stored) =>
  workspaceSortModes.some(({ value }) => value === stored),
);

export const sortedWorkspacesAtom = atom((get) =>
  sortWorkspaces(get(agentWorkspacesAtom), get(workspaceSortModeAtom), get(agentSessionsAtom)),
);

/** "manual" is the order that the host keeps. `sessions` come the newest first. */
function sortWorkspaces(
  workspaces: readonly AgentWorkspace[],
  mode: WorkspaceSortMode,
  sessions: readonly ListedSession[],
): readonly AgentWorkspace[] {
  if (mode === "manual") return workspaces;
  if (mode === "name") return workspaces.toSorted(byName);
  // The first match is the latest session, given their order. Drafts do not count as use; without
  // another session the creation time stands in.
  const usedAt = ({ id, createdAt }: AgentWorkspace) =>
    sessions.find(({ workspaceId, draft }) => workspaceId === id && !draft)?.updatedAt ?? createdAt;
  // Worked out once per workspace, so comparisons do not search the sessions again.
  const times = new Map(workspaces.map((workspace) => [workspace, usedAt(workspace)]));
  return workspaces.toSorted((one, other) => times.get(other)! - times.get(one)!);
}
