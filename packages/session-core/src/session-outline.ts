/*
 * Turns a conversation into short outline entries, one for each message group that has a preview.
 * The grouping and the preview texts come from helpers; here they are given a role and keys to
 * find them by.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { groupPreviewText, LABELLED_SUBTYPES, systemStatusLabel } from "./group-text";
import { groupSdkMessages } from "./message-groups";

export interface OutlineItem {
  id: string;
  role: "user" | "assistant" | "status";
  preview: string;
  /** Only for turns of an agent. */
  model?: string;
  /** Finds the item again in a list whose messages have other ids. */
  matchKey: string;
}

export function buildSessionOutline(messages: readonly SDKMessage[], defaultModel?: string): OutlineItem[] {
  return groupSdkMessages(messages, defaultModel, { breakingSubtypes: LABELLED_SUBTYPES }).flatMap((group) => {
    // A turn can hold several messages; its first one supplies the id and the time.
    const leading = group.type === "assistant-turn" ? group.assistantMessages[0]! : group.message;
    const role = group.type === "user" ? "user" : group.type === "system" ? "status" : "assistant";
    const preview = group.type === "system" ? systemStatusLabel(group.message) : groupPreviewText(group);
    if (preview === undefined) return [];
    // Needed for `matchKey` alone: a user message created at 1000 gets `user::1000`, which does
    // not depend on its uuid.
    const subtype = leading.type === "system" ? leading.subtype : "";
    return {
      id: leading.uuid ?? "",
      role,
      preview,
      ...(group.type === "assistant-turn" && group.model && { model: group.model }),
      matchKey: `${role}:${subtype}:${leading._createdAt ?? ""}`,
    };
  });
}
