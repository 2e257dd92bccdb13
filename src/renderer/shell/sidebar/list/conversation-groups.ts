import type { ConversationMeta } from "@riziro/shared/messages";

export interface ConversationGroup {
  label: string;
  conversations: readonly ConversationMeta[];
}

/** Pinned ones first, then by the day of their last change. Within a group the newest comes first; none is empty. */
export function groupConversations(conversations: readonly ConversationMeta[], now: Date): ConversationGroup[] {
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate()).getTime();
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1).getTime();
  const groups = { 置顶: [], 今天: [], 昨天: [], 更早: [] } as Record<string, ConversationMeta[]>;
  for (const conversation of conversations) groups[labelOf(conversation)]!.push(conversation);
  return Object.entries(groups)
    .filter(([, members]) => members.length > 0)
    .map(([label, members]) => ({ label, conversations: members.sort((a, b) => b.updatedAt - a.updatedAt) }));

  function labelOf({ pinned, updatedAt }: ConversationMeta): string {
    if (pinned) return "置顶";
    return updatedAt >= today ? "今天" : updatedAt >= yesterday ? "昨天" : "更早";
  }
}
