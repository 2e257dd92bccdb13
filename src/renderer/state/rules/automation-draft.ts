/*
 * Turns a stored automation into the object that an editor can change: some missing fields get a
 * default, and times and days become lists. The draft's type is inferred from the function, so a
 * field added to its result belongs to the type at once.
 */
import type { Automation } from "@riziro/shared/messages";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";

export type AutomationDraft = ReturnType<typeof normalizeAutomationDraft>;

/** The working copy that the editor of an automation begins with. Early versions stored one time or day, not a list. */
export function normalizeAutomationDraft(automation: Automation) {
  const { id, name, prompt, active, scheduleType, intervalMinutes, channelId, modelId } = automation;
  const { workspaceId, presetId, notificationTargets, sourceSessionId, boundSessionId } = automation;
  return {
    id,
    name,
    prompt,
    active,
    scheduleType,
    intervalMinutes,
    timeOfDay: listOf(automation.timeOfDay, "09:00"),
    dayOfWeek: listOf(automation.dayOfWeek, 1),
    dayOfMonth: listOf(automation.dayOfMonth, 1),
    channelId,
    modelId,
    agentRuntime: normalizeAgentRuntime(automation.agentRuntime),
    workspaceId,
    presetId,
    permissionMode: automation.permissionMode ?? "bypassPermissions",
    sessionMode: automation.sessionMode ?? "daily",
    notificationTargets,
    sourceSessionId,
    boundSessionId,
    bindToSession: Boolean(boundSessionId),
  };
}

/**
 * A stored list is returned as it is, even when empty, and is shared with the automation. A single
 * value is wrapped: 0 gives [0], while undefined gives [usual].
 */
function listOf<Value>(stored: Value | Value[] | undefined, usual: Value): Value[] {
  if (Array.isArray(stored)) return stored;
  return [stored ?? usual];
}
