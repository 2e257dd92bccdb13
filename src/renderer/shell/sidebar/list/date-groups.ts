import type { ListedSession } from "../../../state";

interface DateGroup {
  label: string;
  sessions: readonly ListedSession[];
}

/** Pinned ones first, then by the day of their last change. Within a group the newest comes first; none is empty. */
export function groupSessionsByDate(sessions: readonly ListedSession[], now: Date): DateGroup[] {
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate()).getTime();
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1).getTime();
  const groups = { 置顶: [], 今天: [], 昨天: [], 更早: [] } as Record<string, ListedSession[]>;
  for (const session of sessions) groups[labelOf(session)]!.push(session);
  return Object.entries(groups)
    .filter(([, members]) => members.length > 0)
    .map(([label, members]) => ({ label, sessions: members.sort((a, b) => b.updatedAt - a.updatedAt) }));

  function labelOf({ pinned, updatedAt }: ListedSession): string {
    if (pinned) return "置顶";
    return updatedAt >= today ? "今天" : updatedAt >= yesterday ? "昨天" : "更早";
  }
}
