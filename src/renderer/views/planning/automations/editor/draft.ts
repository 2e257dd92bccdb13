import type {
  Automation,
  AutomationCreateInput,
  AutomationNotificationTarget,
  AutomationUpdate,
} from "@riziro/shared/messages";
import { DEFAULT_AGENT_RUNTIME, type AgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";

/** An automation as its form has it. Empty texts stand for what is not chosen. */
export interface AutomationDraft extends Pick<Automation, "name" | "prompt" | "scheduleType" | "active"> {
  /** Absent while it is new. */
  id?: string;
  intervalMinutes: number;
  timeOfDay: string[];
  dayOfWeek: number[];
  dayOfMonth: number[];
  scheduledAt?: number;
  /** Absent while it is new: the computer's. */
  timeZone?: string;
  /** 0 for no limit. */
  maxRuns: number;
  channelId: string;
  modelId: string;
  agentRuntime: AgentRuntime;
  workspaceId: string;
  presetId: string;
  sessionMode: "daily" | "reuse";
  bindToSession: boolean;
  boundSessionId: string;
  notificationTargets: AutomationNotificationTarget[];
}

export const newAutomationDraft = (
  name: string,
  usual: Partial<Pick<AutomationDraft, "channelId" | "modelId" | "agentRuntime" | "workspaceId">>,
): AutomationDraft => ({
  name,
  prompt: "",
  scheduleType: "daily",
  active: true,
  intervalMinutes: 60,
  timeOfDay: ["09:00"],
  dayOfWeek: [1],
  dayOfMonth: [1],
  maxRuns: 0,
  channelId: "",
  modelId: "",
  agentRuntime: DEFAULT_AGENT_RUNTIME,
  workspaceId: "",
  presetId: "",
  sessionMode: "daily",
  bindToSession: false,
  boundSessionId: "",
  notificationTargets: [],
  ...usual,
});

const orUsual = <Value>(list: Value[] | undefined, usual: Value) => (list?.length ? list : [usual]);

export function normalizeAutomationDraft(automation: Automation): AutomationDraft {
  const { id, name, prompt, scheduleType, active, scheduledAt, boundSessionId = "" } = automation;
  const { channelId = "", modelId = "", workspaceId = "", presetId = "" } = automation;
  return {
    id,
    name,
    prompt,
    scheduleType,
    active,
    scheduledAt,
    timeZone: automation.timeZone || undefined,
    maxRuns: automation.maxRuns ?? 0,
    channelId,
    modelId,
    agentRuntime: automation.agentRuntime ?? DEFAULT_AGENT_RUNTIME,
    workspaceId,
    presetId,
    intervalMinutes: automation.intervalMinutes ?? 60,
    timeOfDay: orUsual(automation.timeOfDay, "09:00"),
    dayOfWeek: orUsual(automation.dayOfWeek, 1),
    dayOfMonth: orUsual(automation.dayOfMonth, 1),
    sessionMode: automation.sessionMode ?? "daily",
    bindToSession: boundSessionId !== "",
    boundSessionId,
    notificationTargets: automation.notificationTargets ?? [],
  };
}

/** Only an agent like the session's own can go on with it, and the person may have given that another model since. */
export function withAgentOf(session: AgentSessionRecord | undefined, draft: AutomationDraft): AutomationDraft {
  if (!session) return draft;
  const { channelId, modelId, agentRuntime, presetId } = session;
  return {
    ...draft,
    ...(channelId && { channelId, modelId: modelId ?? "" }),
    agentRuntime: agentRuntime ?? DEFAULT_AGENT_RUNTIME,
    presetId: presetId ?? "",
  };
}

export function missingParts({
  name,
  prompt,
  channelId,
  workspaceId,
  bindToSession,
  boundSessionId,
}: AutomationDraft): string[] {
  return [
    !name.trim() && "任务名称",
    !prompt.trim() && "任务描述",
    !channelId && "模型",
    !workspaceId && "工作区",
    bindToSession && !boundSessionId && "目标会话",
  ].filter((part) => part !== false);
}

const same = (one: unknown, other: unknown) =>
  typeof one === "string" && typeof other === "string"
    ? one.trim() === other.trim()
    : JSON.stringify(one) === JSON.stringify(other);

/** What an agent or another window has changed meanwhile is taken over, except where the person has written too. */
export function withForeignChanges(mine: AutomationDraft, base: AutomationDraft, theirs: AutomationDraft) {
  const fields = Object.keys(theirs) as (keyof AutomationDraft)[];
  const changed = fields.filter((field) => !same(theirs[field], base[field]) && same(mine[field], base[field]));
  return { ...mine, ...Object.fromEntries(changed.map((field) => [field, theirs[field]])) };
}

/** Blanks around the texts are no change. */
export const automationDraftSnapshot = ({ name, prompt, ...draft }: AutomationDraft) =>
  JSON.stringify({ ...draft, name: name.trim(), prompt: prompt.trim() });

const isSwitchedOn = ({ active }: AutomationDraft, base: AutomationDraft) => active && !base.active;

/**
 * A single run that is moved into the past, or switched on after its time. Whoever chooses the day first has yet to choose
 * the time of day.
 */
export const wouldStartAtOnce = (draft: AutomationDraft, base: AutomationDraft): boolean =>
  draft.scheduleType === "once" &&
  (draft.scheduledAt ?? 0) <= Date.now() &&
  (base.scheduleType !== "once" || base.scheduledAt !== draft.scheduledAt || isSwitchedOn(draft, base));

/**
 * What is stored of a draft. A text that is blank for the moment holds up nothing else: the earlier one stays, and so does
 * the schedule until its new time lies ahead. While the choice of model, place or session is not finished, an automation
 * that is there already goes on with the old one.
 */
export function storedPart(written: AutomationDraft, base: AutomationDraft): AutomationDraft {
  const kept: (keyof AutomationDraft)[] = (["name", "prompt"] as const).filter(
    (text) => !written[text].trim() && base[text].trim(),
  );
  if (wouldStartAtOnce(written, base)) {
    kept.push("scheduleType", "scheduledAt");
    if (isSwitchedOn(written, base)) kept.push("active");
  }
  const draft = kept.reduce((now, field) => ({ ...now, [field]: base[field] }), written);
  if (!draft.id || missingParts(draft).length === 0) return draft;
  const { channelId, modelId, agentRuntime, workspaceId, presetId, bindToSession, boundSessionId } = base;
  return { ...draft, channelId, modelId, agentRuntime, workspaceId, presetId, bindToSession, boundSessionId };
}

/** Without a name and a description the host stores nothing. */
export const canBeStored = ({ name, prompt }: AutomationDraft) => name.trim() !== "" && prompt.trim() !== "";

function inputOf(draft: AutomationDraft) {
  const { id: _, bindToSession, boundSessionId, name, prompt, scheduledAt, active, ...rest } = draft;
  return {
    ...rest,
    name: name.trim(),
    prompt: prompt.trim(),
    boundSessionId: bindToSession ? boundSessionId : "",
    ...(rest.scheduleType === "once" && { scheduledAt }),
    // A new one is kept as soon as it can be, and begins to run when nothing is missing any more.
    active: active && missingParts(draft).length === 0,
  };
}

export const buildAutomationCreateInput = (draft: AutomationDraft): AutomationCreateInput => inputOf(draft);
export const buildAutomationUpdateInput = (draft: AutomationDraft, id: string): AutomationUpdate => ({
  ...inputOf(draft),
  id,
});
