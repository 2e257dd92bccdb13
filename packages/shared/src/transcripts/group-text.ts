/*
 * Gives the short words by which the groups of a conversation are shown. groupPreviewText chooses
 * by the kind of group: prompts go through their title text, turns through the agent's joined
 * texts, and notices through systemPreviewText, which borrows some labels from systemStatusLabel.
 * What is free text in a preview is cut to one common length, while the fixed labels are short
 * already.
 */
import { isRecord } from "@riziro/shared";
import type { SDKSystemMessage, SDKUserMessage } from "@riziro/shared/agent-messages";
import { assistantTexts } from "./assistant-text";
import { cutText } from "../shortened";
import type { MessageGroup } from "./message-groups";
import { isGoalNotice, userMessageTitleText } from "./user-text";

const PREVIEW_LENGTH = 200;

/** Notices that stand in the outline of a conversation. */
export const LABELLED_SUBTYPES = [
  "compact_boundary",
  "permission_denied",
  "interruption_record",
  "skill_routing_notice",
  "compact_skipped",
];

/** Undefined for notices that are not shown. */
export function systemStatusLabel({ subtype, message }: SDKSystemMessage): string | undefined {
  switch (subtype) {
    case "task_trigger":
      return cutText(message || "任务来源", PREVIEW_LENGTH);
    case "compact_boundary":
      return "上下文已压缩";
    case "permission_denied":
      return "自动审批已拒绝操作";
    case "interruption_record":
      // An empty message gets the fixed words as well, which a test for undefined alone would not
      // do.
      return message || "任务中断";
    case "skill_routing_notice":
      return message || "Skill 未加载";
    case "compact_skipped":
      return message || "上下文压缩已跳过";
    default:
      return undefined;
  }
}

/** The beginning of the group's text. */
export function groupPreviewText(group: MessageGroup): string {
  switch (group.type) {
    case "user":
      // The goal notice is tested first, because its label takes the place of whatever text the
      // message carries.
      return isGoalNotice(group.message)
        ? goalNoticeLabel(group.message)
        : cutText(returnedTitles(group.message) ?? userMessageTitleText(group.message), PREVIEW_LENGTH);
    case "assistant-turn":
      return cutText(assistantTexts(group.assistantMessages).join(" "), PREVIEW_LENGTH);
    case "system":
      return systemPreviewText(group.message);
  }
}

/** For a message that brings the news of child sessions. */
function returnedTitles({ _taskReturnReferences: returned }: SDKUserMessage): string | undefined {
  // Undefined, and no empty label, lets the preview fall back to the message's own text.
  if (!Array.isArray(returned) || returned.length === 0) return undefined;
  return `子会话返回：${returned.map((one) => (isRecord(one) ? String(one.title) : "")).join("、")}`;
}

function goalNoticeLabel({ _goalIteration: iteration, _goalUpdate: isUpdate }: SDKUserMessage): string {
  // A change of the goal wins over a round number when a message has both.
  if (isUpdate) return "Goal 已修改";
  return typeof iteration === "number" ? `Goal 自动迭代 · 第 ${iteration} 轮` : "Goal 自动迭代";
}

function systemPreviewText(message: SDKSystemMessage): string {
  switch (message.subtype) {
    case "task_trigger":
    case "compact_boundary":
    case "permission_denied":
      return systemStatusLabel(message) ?? "";
    case "compacting":
      return "正在压缩上下文...";
    // These have an empty preview even where systemStatusLabel has words for them, as for
    // interruption_record.
    default:
      return "";
  }
}
