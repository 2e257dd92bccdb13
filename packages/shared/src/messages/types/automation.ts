import type { MessagingPlatform } from "../../bots";
import type { AgentRuntime } from "../../sessions";
import type { PresetReference } from "./preset";

/** What decides what runs, when, and with which rights; the agent reads the name too. Projects carry it along. */
export interface AutomationWork {
  name: string;
  prompt: string;
  scheduleType: "interval" | "once" | "daily" | "weekly" | "monthly";
  intervalMinutes?: number;
  /** "HH:MM". */
  timeOfDay?: string[];
  timeZone?: string;
  /** 0 is Sunday. */
  dayOfWeek?: number[];
  dayOfMonth?: number[];
  scheduledAt?: number;
  maxRuns?: number;
  agentRuntime?: AgentRuntime;
  presetId?: string;
  sessionMode?: "daily" | "reuse";
}

/** A task that an agent does on its own at set times. */
export interface Automation extends AutomationWork {
  id: string;
  active: boolean;
  runCount: number;
  channelId?: string;
  modelId?: string;
  workspaceId?: string;
  permissionMode: "bypassPermissions" | "auto";
  presetReference?: PresetReference;
  notificationTargets?: AutomationNotificationTarget[];
  sourceSessionId?: string;
  boundSessionId?: string;
  promptAuthor?: { type: string; id?: string };
  createdAt: number;
  updatedAt: number;
  /** When somebody last changed what it does. Runs and pauses leave this as it is; older records lack it. */
  editedAt?: number;
  nextRunAt?: number;
  lastRunAt?: number;
  lastSessionId?: string;
  consecutiveFailures?: number;
  completedAt?: number;
  dispatchBlockReason?: string;
  runHistory: AutomationRun[];
  pendingTriggers?: AutomationTrigger[];
}

export interface AutomationNotificationTarget {
  type: MessagingPlatform;
  botId: string;
  chatId: string;
  enabled: boolean;
  trigger: "always" | "success" | "error";
}

export interface AutomationRun {
  runAt: number;
  /** Empty when the run had no session. */
  sessionId: string;
  /** "stopped": the person has ended it, and that is no failure. */
  status: "success" | "error" | "skipped" | "stopped";
  durationMs: number;
  error?: string;
  triggerId?: string;
  runId?: string;
}

/** What becomes of a run that somebody wants at once: "waiting" for its session, or for the one that is "running". */
export type AutomationStart = "begun" | "waiting" | "running";

/** One due time of an automation, until it is settled. */
export interface AutomationTrigger {
  triggerId: string;
  occurrenceId: string;
  automationId: string;
  kind?: "scheduled" | "manual";
  scheduledAt: number;
  status: "queued" | "blocked" | "running" | "completed" | "failed" | "cancelled" | "interrupted";
  boundSessionId?: string;
  targetSessionId?: string;
  runId?: string;
  error?: string;
  createdAt: number;
  updatedAt: number;
}

type AutomationFields = Omit<
  Automation,
  | "id"
  | "timeOfDay"
  | "dayOfWeek"
  | "dayOfMonth"
  | "createdAt"
  | "updatedAt"
  | "editedAt"
  | "nextRunAt"
  | "lastRunAt"
  | "lastSessionId"
  | "runCount"
  | "consecutiveFailures"
  | "completedAt"
  | "dispatchBlockReason"
  | "runHistory"
  | "pendingTriggers"
> & {
  timeOfDay: string | string[];
  dayOfWeek: number | number[];
  dayOfMonth: number | number[];
};
export type AutomationCreateInput = Partial<AutomationFields> & {
  name: string;
  prompt: string;
  /** Whoever did not hear the answer asks again with the same one, and a Core creates nothing twice. */
  operationId?: string;
};
export type AutomationUpdate = Partial<AutomationFields> & { id: string };

export interface AutomationMaintenanceRequest {
  operation:
    | "feishu_destinations"
    | "mirrors"
    | "mirror_inspect"
    | "mirror_restore"
    | "mirror_resolve"
    | "mirrors_retry"
    | "outbox"
    | "notification_retry";
  coreGeneration?: number;
  workspaceId?: string;
  expectedHash?: string;
  id?: string;
}

export interface AutomationRecommendation {
  id: string;
  kind: "schedule" | "maintenance";
  title: string;
  reason: string;
  /** 0 to 1. */
  confidence: number;
  safetyLevel: "runs_agent" | "read_only";
  duplicateKey: string;
  evidence: { label: string; detail: string; sourceId: string; sourceKind: string }[];
  action: { type: "edit_automation"; automationId: string };
  status: "suggested" | "snoozed" | "accepted" | "dismissed";
  createdAt: number;
  updatedAt: number;
}
