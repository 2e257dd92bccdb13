import type { AgentWorkspace } from "@riziro/shared/messages";
import type { ListedSession } from "../../../state";
import type { SessionStatus } from "../../../state/agents";
import { groupSessionsByDate } from "./date-groups";

/** One line of the sidebar's list. `id` is unique in it; that of a session's line is the session's. */
export type ListItem = { id: string } & (
  | { kind: "heading"; label: string }
  | { kind: "session"; session: ListedSession; isInWorkspace?: boolean }
  /** `status` is the most urgent one among the sessions that folding has put out of sight. */
  | { kind: "workspace"; workspace: AgentWorkspace; isFolded: boolean; status: SessionStatus }
  /** Without hidden ones it puts away again what was asked for. */
  | { kind: "more"; workspaceId: string; hiddenCount: number }
);

/** So many of a workspace's resting sessions are shown before somebody asks for more. */
const PREVIEW_LIMIT = 6;
/** A line that says "2 more" would save next to nothing. */
const TAIL_ALWAYS_VISIBLE = 2;
const byUrgency: readonly SessionStatus[] = ["blocked", "running", "completed"];

export function itemsByDate(sessions: readonly ListedSession[], now: Date): ListItem[] {
  return groupSessionsByDate(sessions, now).flatMap(({ label, sessions: members }) => [
    { kind: "heading", id: label, label },
    ...members.map((session) => ({ kind: "session" as const, id: session.id, session })),
  ]);
}

export interface WorkspaceLayout {
  isArchive: boolean;
  foldedIds: readonly string[];
  /** How many more than at first each workspace shows. */
  extraCounts: Readonly<Record<string, number>>;
  working: ReadonlyMap<string, SessionStatus>;
}

/**
 * The workspaces in use, and behind them the sessions of no known workspace; or those that were put away. `sessions`
 * come the newest first.
 */
export function itemsByWorkspace(
  sessions: readonly ListedSession[],
  workspaces: readonly AgentWorkspace[],
  { isArchive, foldedIds, extraCounts, working }: WorkspaceLayout,
): ListItem[] {
  const known = new Set(workspaces.map(({ id }) => id));
  const groups = Map.groupBy(sessions, ({ workspaceId }) => (known.has(workspaceId ?? "") ? workspaceId : null));
  const statusOf = ({ id, completedButUnconfirmed }: ListedSession) =>
    working.get(id) ?? (completedButUnconfirmed ? "completed" : "idle");

  const items = workspaces.flatMap((workspace): ListItem[] => {
    if (Boolean(workspace.archived) !== isArchive) return [];
    const members = groups.get(workspace.id) ?? [];
    const isFolded = foldedIds.includes(workspace.id);
    const status =
      (isFolded && byUrgency.find((wanted) => members.some((each) => statusOf(each) === wanted))) || "idle";
    const header: ListItem = { kind: "workspace", id: `workspace:${workspace.id}`, workspace, isFolded, status };
    if (isFolded) return [header];

    const extraCount = extraCounts[workspace.id] ?? 0;
    const { shown, hiddenCount } = partitionSessionGroup(members, statusOf, PREVIEW_LIMIT + extraCount);
    const more: ListItem = { kind: "more", id: `more:${workspace.id}`, workspaceId: workspace.id, hiddenCount };
    return [
      header,
      ...shown.map((session) => ({ kind: "session" as const, id: session.id, session, isInWorkspace: true })),
      ...(hiddenCount > 0 || extraCount > 0 ? [more] : []),
    ];
  });

  if (isArchive)
    return items.length > 0 ? [{ kind: "heading", id: "已收纳的项目", label: "已收纳的项目" }, ...items] : [];
  const homeless = (groups.get(null) ?? []).map((session) => ({ kind: "session" as const, id: session.id, session }));
  return homeless.length > 0 ? [...items, { kind: "heading", id: "其他", label: "其他" }, ...homeless] : items;
}

/**
 * Pinned sessions, then those that wait and those that run, then the newest. An unread one is never hidden, but keeps
 * its place: it would else jump away under the click that reads it.
 */
export function partitionSessionGroup(
  sessions: readonly ListedSession[],
  statusOf: (session: ListedSession) => SessionStatus,
  limit: number,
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
  const count = rest.length <= limit + TAIL_ALWAYS_VISIBLE ? rest.length : limit;
  const fill = rest.filter((session, place) => place < count || statusOf(session) === "completed");
  return { shown: [...pinned, ...blocked, ...running, ...fill], hiddenCount: rest.length - fill.length };
}
