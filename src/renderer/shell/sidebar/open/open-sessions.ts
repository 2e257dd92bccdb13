import { moveTab, type ListedSession, type TabRecord } from "../../../state";
import type { DropPlace } from "../../../ui/row-drag";

/** Those of the sessions that have a tab, in the order of the tabs. A session's tab has the session's id. */
export function listOpenSessions(tabs: readonly TabRecord[], sessions: readonly ListedSession[]): ListedSession[] {
  const known = new Map(sessions.map((session) => [session.id, session]));
  return tabs.flatMap(({ id }) => known.get(id) ?? []);
}

/** The tabs with one of them beside another. Nothing changes when it is there already. */
export function dropTab(tabs: readonly TabRecord[], draggedId: string, { id: tabId, position }: DropPlace) {
  const target = tabs.filter(({ id }) => id !== draggedId).findIndex(({ id }) => id === tabId);
  return target < 0 ? tabs : moveTab(tabs, draggedId, position === "before" ? target : target + 1);
}
