/** One due time of an automation, from the moment it is due until it is settled. */
import { isRecord } from "@riziro/shared";
import type { AutomationTrigger } from "@riziro/shared/messages";

export type OccurrenceStatus = AutomationTrigger["status"];

const allowed: Record<OccurrenceStatus, readonly OccurrenceStatus[]> = {
  queued: ["queued", "running", "blocked", "completed", "failed", "cancelled", "interrupted"],
  blocked: ["blocked", "queued", "completed", "failed", "cancelled", "interrupted"],
  running: ["completed", "failed", "blocked", "interrupted"],
  completed: [],
  failed: [],
  cancelled: [],
  interrupted: [],
};

export const isOccurrence = (entry: unknown): entry is AutomationTrigger =>
  isRecord(entry) && typeof entry.triggerId === "string" && Object.hasOwn(allowed, String(entry.status));

export const isWaiting = ({ status }: AutomationTrigger) => status === "queued" || status === "blocked";
export const isPending = (trigger: AutomationTrigger) => isWaiting(trigger) || trigger.status === "running";
/** Somebody wants it at once, and it has not begun. */
export const isAskedFor = (trigger: AutomationTrigger) =>
  trigger.kind === "manual" && isWaiting(trigger) && trigger.targetSessionId === undefined;
/** Such an occurrence is never run again. */
export const isSettled = ({ status }: AutomationTrigger) =>
  status === "completed" || status === "failed" || status === "interrupted";

export function transitionAutomationTrigger(
  trigger: AutomationTrigger,
  status: OccurrenceStatus,
  now: number,
  patch: Partial<AutomationTrigger> = {},
): AutomationTrigger {
  if (!allowed[trigger.status].includes(status)) {
    throw new Error(`非法 automation trigger 状态迁移: ${trigger.status} -> ${status}`);
  }
  return { ...trigger, ...patch, status, updatedAt: now };
}

/** The same due time has the same id, so it never runs twice. */
export const scheduledTriggerId = (automationId: string, scheduledAt: number) => `${automationId}:${scheduledAt}`;
export const manualTriggerId = (automationId: string, now: number) =>
  `${automationId}:manual:${now}:${crypto.randomUUID()}`;

/** Of each automation; older ones tell nobody anything. */
const KEPT_SETTLED = 20;

export function withoutOldTriggers(triggers: readonly AutomationTrigger[]): AutomationTrigger[] {
  const counts = new Map<string, number>();
  return triggers
    .toReversed()
    .flatMap((trigger) => {
      if (!isSettled(trigger) && trigger.status !== "cancelled") return [trigger];
      const count = (counts.get(trigger.automationId) ?? 0) + 1;
      counts.set(trigger.automationId, count);
      return count <= KEPT_SETTLED ? [trigger] : [];
    })
    .reverse();
}
