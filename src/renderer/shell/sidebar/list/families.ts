import type { ListedSession } from "../../../state";
import type { SessionStatus } from "../../../state/agents";
import type { ListItem } from "./list-items";

/** The sessions that one has handed work to, as its own row tells of them. */
export interface Family {
  count: number;
  isFolded: boolean;
  /** The most urgent one among those that are out of sight. */
  status: SessionStatus;
}

type SessionItem = Extract<ListItem, { kind: "session" }>;

const byUrgency: readonly SessionStatus[] = ["blocked", "running", "failed", "completed"];

export const mostUrgent = (statuses: readonly SessionStatus[]): SessionStatus =>
  byUrgency.find((wanted) => statuses.includes(wanted)) ?? "idle";

/**
 * Children stand beneath their parent, in the order in which they got their task. They are in sight while one of them
 * is at work, unless the person has chosen otherwise.
 */
export function groupFamilies(
  sessions: readonly ListedSession[],
  statusOf: (session: ListedSession) => SessionStatus,
  chosen: Readonly<Record<string, boolean>>,
) {
  const ids = new Set(sessions.map(({ id }) => id));
  const parentOf = ({ sourceDelegationId, parentSessionId }: ListedSession) =>
    sourceDelegationId && parentSessionId && ids.has(parentSessionId) ? parentSessionId : undefined;
  const childrenOf = Map.groupBy(sessions, parentOf);
  const statusesOf = ({ id }: ListedSession) => (childrenOf.get(id) ?? []).map(statusOf);

  return {
    heads: childrenOf.get(undefined) ?? [],
    /** A parent waits and works with its children. */
    statusOf(session: ListedSession): SessionStatus {
      const own = statusOf(session);
      const urgent = mostUrgent(statusesOf(session));
      return urgent === "completed" || urgent === "failed" ? own : mostUrgent([own, urgent]);
    },
    itemsOf(session: ListedSession, common: Pick<SessionItem, "isInWorkspace"> = {}): SessionItem[] {
      const children = childrenOf.get(session.id);
      const item: SessionItem = { kind: "session", id: session.id, session, ...common };
      if (!children) return [item];
      const status = mostUrgent(statusesOf(session));
      const isOpen = chosen[session.id] ?? (status === "blocked" || status === "running");
      const family = { count: children.length, isFolded: !isOpen, status: isOpen ? ("idle" as const) : status };
      const shown = isOpen ? [...children].sort((one, other) => one.createdAt - other.createdAt) : [];
      return [
        { ...item, family },
        ...shown.map((child) => ({ kind: "session" as const, id: child.id, session: child, ...common, isChild: true })),
      ];
    },
  };
}
