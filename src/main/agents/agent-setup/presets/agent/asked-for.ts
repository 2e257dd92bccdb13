/** Whether the person has asked for it: the host looks at their message, not at what the model makes of it. */
import { randomUUID } from "node:crypto";
import type { PresetAuditEvent } from "@riziro/shared/messages";
import { presetReferenceTo, type AgentPreset, type PresetReference } from "@riziro/shared/presets";
import { isSamePreset } from "../references";
import type { PresetOperation } from "./intents";
import type { AgentPresetPorts, PresetTarget } from "./ports";
import type { PresetToolContext } from "./turn-context";

const labels: Record<PresetOperation, string> = {
  create: "创建",
  copy: "复制",
  switch: "切换",
  propose_update: "修改",
  propose_default: "设置默认",
  commit_change: "提交",
};

/** Answers the workspace that it is about. */
export function assertPresetToolOperation(
  { source, allowedOperations, workspaceSlug }: PresetToolContext,
  operation: PresetOperation,
): string {
  if (source !== "user") throw new Error("只有用户发起的交互会话可以管理预设");
  if (!allowedOperations.includes(operation)) throw new Error(`当前用户消息没有明确请求${labels[operation]}预设`);
  if (!workspaceSlug) throw new Error("当前会话没有工作区，无法管理工作区预设");
  return workspaceSlug;
}

export function assertNamed({ userMessage }: PresetToolContext, { id, name }: AgentPreset): void {
  if (userMessage.includes(name) || userMessage.includes(id)) return;
  throw new Error(`当前用户消息没有明确指定目标预设“${name}”`);
}

/** The preset that the session works under can also be meant without its name. */
export function assertMeant(context: PresetToolContext, preset: AgentPreset, reference: PresetReference): void {
  const isCurrent = isSamePreset(reference, context.currentPresetReference);
  if (!isCurrent || !/当前|这个|现在|本预设|\b(?:current|this)\b/i.test(context.userMessage))
    assertNamed(context, preset);
}

export const referenceOf = ({ id, scope }: PresetTarget, slug: string): PresetReference => ({
  presetId: id,
  presetScope: scope,
  ...(scope === "workspace" && { workspaceSlug: slug }),
});

/** Answers the event's id. Throws when it is not stored, so that nothing happens that the log does not know. */
export function record(
  { appendAudit, listPresets }: Pick<AgentPresetPorts, "appendAudit" | "listPresets">,
  { sessionId }: PresetToolContext,
  event: Omit<PresetAuditEvent, "version" | "eventId" | "timestamp" | "sessionId" | "elevatesCapabilities">,
  failure: string,
): string {
  const eventId = randomUUID();
  const presets = listPresets(event.workspaceSlug);
  const presetNameOf = (reference: PresetReference | undefined) =>
    presets.find((preset) => isSamePreset(presetReferenceTo(preset), reference))?.name;
  const isStored = appendAudit({
    version: 1,
    eventId,
    timestamp: Date.now(),
    sessionId,
    ...event,
    fromName: presetNameOf(event.from),
    toName: presetNameOf(event.to),
    elevatesCapabilities: event.gains.length > 0,
  });
  if (!isStored) throw new Error(failure);
  return eventId;
}

export const growth = (gains: readonly string[]): string =>
  gains.length > 0 ? `注意，这会扩大 Agent 的权限：${gains.join("、")}。` : "";
