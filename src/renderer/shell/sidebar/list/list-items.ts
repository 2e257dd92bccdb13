import type { AgentWorkspace } from "@riziro/shared/messages";
import type { ListedSession } from "../../../state";
import { restingStatusOf, type SessionStatus } from "../../../state/agents";
import { groupSessionsByDate } from "./date-groups";
import { groupFamilies, mostUrgent, type Family } from "./families";

/** One line of the sidebar's list. `id` is unique in it; that of a session's line is the session's. */
export type ListItem = { id: string } & (
  | { kind: "heading"; label: string }
  | { kind: "session"; session: ListedSession; isInWorkspace?: boolean; family?: Family; isChild?: boolean }
  /** `status` is the most urgent one among the sessions that folding has put out of sight. */
  | { kind: "workspace"; workspace: AgentWorkspace; isFolded: boolean; status: SessionStatus }
  /** Without hidden ones it puts away again what was asked for. */
  | { kind: "more"; workspaceId: string; hiddenCount: number }
  /** Where those went that are in no list any more. */
  | { kind: "archived"; count: number }
);

export const workspaceRowId = (workspaceId: string) => `workspace:${workspaceId}`;

/** So many of a workspace's resting sessions are shown before somebody asks for more. */
const PREVIEW_LIMIT = 6;
/** A line that says "2 more" would save next to nothing. */
const TAIL_ALWAYS_VISIBLE = 2;

type FamilyLayout = Pick<WorkspaceLayout, "working" | "openFamilies">;

const familiesOf = (sessions: readonly ListedSession[], { working, openFamilies }: FamilyLayout) =>
  groupFamilies(sessions, (session) => working.get(session.id) ?? restingStatusOf(session), openFamilies);

export function itemsByDate(sessions: readonly ListedSession[], now: Date, layout: FamilyLayout): ListItem[] {
  const { heads, itemsOf } = familiesOf(sessions, layout);
  return groupSessionsByDate(heads, now).flatMap(({ label, sessions: members }) => [
    { kind: "heading", id: label, label },
    ...members.flatMap((session) => itemsOf(session)),
  ]);
}

interface WorkspaceLayout {
  isArchive: boolean;
  foldedIds: readonly string[];
  /** The session in front, or the one that has handed its work to it. */
  inFront: string | null;
  /** How many more than at first each workspace shows. */
  extraCounts: Readonly<Record<string, number>>;
  working: ReadonlyMap<string, SessionStatus>;
  /** Of which sessions the person has shown or hidden the children. */
  openFamilies: Readonly<Record<string, boolean>>;
}

/**
 * The workspaces in use, and behind them the sessions of no known workspace; or those that were put away. `sessions`
 * come the newest first.
 */
export function itemsByWorkspace(
  sessions: readonly ListedSession[],
  workspaces: readonly AgentWorkspace[],
  layout: WorkspaceLayout,
): ListItem[] {
  const { isArchive, foldedIds, extraCounts, inFront } = layout;
  const known = new Set(workspaces.map(({ id }) => id));
  const { heads, statusOf, itemsOf } = familiesOf(sessions, layout);
  const groups = Map.groupBy(heads, ({ workspaceId }) => (known.has(workspaceId ?? "") ? workspaceId : null));

  const items = workspaces.flatMap((workspace): ListItem[] => {
    const members = groups.get(workspace.id) ?? [];
    const isInFront = !isArchive && members.some(({ id }) => id === inFront);
    if (Boolean(workspace.archived) !== isArchive && !isInFront) return [];
    const isFolded = foldedIds.includes(workspace.id);
    const hidden = members.filter(({ id }) => id !== inFront);
    const status = isFolded ? mostUrgent(hidden.map(statusOf)) : "idle";
    const header: ListItem = { kind: "workspace", id: workspaceRowId(workspace.id), workspace, isFolded, status };
    // Nobody wonders where they are, however the list is arranged.
    if (isFolded) {
      const shown = members.filter(({ id }) => id === inFront);
      return [header, ...shown.flatMap((session) => itemsOf(session, { isInWorkspace: true }))];
    }

    const extraCount = extraCounts[workspace.id] ?? 0;
    const { shown, hiddenCount } = partitionSessionGroup(members, statusOf, PREVIEW_LIMIT + extraCount, inFront);
    const more: ListItem = { kind: "more", id: `more:${workspace.id}`, workspaceId: workspace.id, hiddenCount };
    return [
      header,
      ...shown.flatMap((session) => itemsOf(session, { isInWorkspace: true })),
      ...(hiddenCount > 0 || extraCount > 0 ? [more] : []),
    ];
  });

  if (isArchive)
    return items.length > 0 ? [{ kind: "heading", id: "已收纳的项目", label: "已收纳的项目" }, ...items] : [];
  const homeless = (groups.get(null) ?? []).flatMap((session) => itemsOf(session));
  return homeless.length > 0 ? [...items, { kind: "heading", id: "其他", label: "其他" }, ...homeless] : items;
}

/**
 * Pinned sessions, then those that wait and those that run, then the newest. An unread one and the one in front are never
 * hidden, but keep their place: one would else jump away under the click that reads it.
 */
export function partitionSessionGroup(
  sessions: readonly ListedSession[],
  statusOf: (session: ListedSession) => SessionStatus,
  limit: number,
  inFront: string | null = null,
): { shown: ListedSession[]; hiddenCount: number } {
  const {
    pinned = [],
    blocked = [],
    running = [],
    rest = [],
  } = Object.groupBy(sessions, (session) => {
    const status = statusOf(session);
    return session.pinned ? "pinned" : status === "blocked" || status === "running" ? status : "rest";
  });
  const working = [...blocked, ...running];
  // Sessions at work count too: the list would else grow and shrink by several lines whenever one begins or ends.
  const isShort = working.length + rest.length <= limit + TAIL_ALWAYS_VISIBLE;
  const isShown = (session: ListedSession, place: number) =>
    place < limit || session.id === inFront || ["completed", "failed"].includes(statusOf(session));
  const fill = isShort ? rest : rest.filter(isShown);
  // In the place of the line that tells of a single one, it can stand itself.
  const shown = rest.length - fill.length > 1 ? fill : rest;
  return { shown: [...pinned, ...working, ...shown], hiddenCount: rest.length - shown.length };
}
