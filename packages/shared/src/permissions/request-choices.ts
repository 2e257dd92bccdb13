/** All that a person can say to a request, in the same words wherever they are asked: on a page, a phone or in a chat. */
import type { ExitPlanModeResponse, PermissionRequest, PermissionResponse, UserQuestion } from "../messages";

export interface PermissionChoice extends Pick<PermissionResponse, "behavior" | "alwaysAllow"> {
  label: string;
}

export const permissionChoices = ({ alwaysAllows }: Pick<PermissionRequest, "alwaysAllows">): PermissionChoice[] => [
  { label: "拒绝", behavior: "deny", alwaysAllow: false },
  ...(alwaysAllows ? [{ label: "本次会话总是允许", behavior: "allow" as const, alwaysAllow: true }] : []),
  { label: "允许", behavior: "allow", alwaysAllow: false },
];

export interface PlanChoice extends Pick<ExitPlanModeResponse, "action"> {
  label: string;
  description: string;
}

/** "feedback" needs the person's words. */
export const PLAN_CHOICES: readonly PlanChoice[] = [
  { action: "approve_auto", label: "批准并完全自动执行", description: "后续工具调用全部自动允许" },
  { action: "approve_edit", label: "批准并自动审批", description: "使用 SDK 自动审批器判断后续操作" },
  { action: "deny", label: "拒绝计划", description: "直接拒绝，Agent 不会执行计划" },
  { action: "feedback", label: "提供修改意见", description: "告诉 Agent 需要调整什么" },
];

/** What the agent is told: the chosen options in their order, then the person's own words. Empty: not answered yet. */
export function answerToQuestion({ options }: UserQuestion, selected: readonly string[], ownWords = ""): string {
  const labels = options.map(({ label }) => label).filter((label) => selected.includes(label));
  return [...labels, ownWords.trim()].filter(Boolean).join(", ");
}
