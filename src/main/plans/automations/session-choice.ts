/** In which session an automation runs: the one that it is bound to, its last one, or a new one. */
import type { Automation } from "@riziro/shared/messages";
import { DEFAULT_AGENT_RUNTIME } from "@riziro/shared/sessions";
import type { AutomationsPorts } from ".";
import { whyNotBound } from "./binding";
import type { AutomationService } from "./service";

/** From here on a session is too full for another day's work. */
const FULL_CONTEXT = 0.7;

type Parts = Pick<AutomationsPorts, "sessions" | "presets" | "findChannel" | "contextUsageOf"> & {
  service: Pick<AutomationService, "setLastSessionId">;
};

/**
 * Tries the bound session first, then the last one, and creates one only if neither serves. A
 * bound session that cannot be used throws: falling back would put the work into a conversation
 * nobody chose.
 */
export async function chooseSession(automation: Automation, parts: Parts): Promise<string> {
  const { sessions, presets, findChannel, service } = parts;
  const {
    id,
    name,
    boundSessionId,
    workspaceId,
    channelId,
    modelId,
    agentRuntime = DEFAULT_AGENT_RUNTIME,
    presetId,
  } = automation;
  const expected = presets.referenceFor(workspaceId, { id: presetId, reference: automation.presetReference });
  if (boundSessionId) {
    const channel = channelId ? findChannel(channelId) : undefined;
    const reason = whyNotBound(automation, sessions.getSession(boundSessionId), channel, expected?.presetId);
    if (reason) throw new Error(`定时任务目标会话不可用：${reason}`);
    return boundSessionId;
  }
  const previous = await reusable(automation, parts);
  if (previous) {
    // The last session may still carry an earlier preset. It is moved to the expected one before
    // its id is returned, but only if the automation names a preset itself.
    if (presetId && expected && sessions.getSession(previous)?.presetId !== expected.presetId) {
      presets.rebindSession(previous, expected);
      console.info(`[定时任务] ${name} 已同步预设到复用会话: ${expected.presetId}`);
    }
    return previous;
  }
  const session = sessions.createSession({
    title: name,
    channelId,
    workspaceId,
    modelId,
    agentRuntime,
    draft: false,
    presetId: presetId ?? expected?.presetId,
  });
  sessions.updateSession(session.id, { sourceAutomationId: id, agentRuntime });
  // Without this the next call finds no last session in `reusable` and creates another one.
  service.setLastSessionId(id, session.id);
  return session.id;
}

const dayOf = (time: number) => new Date(time).toDateString();
export const isToday = (time: number) => dayOf(time) === dayOf(Date.now());

/**
 * Checks what the stored session already tells before it awaits the context usage; undefined means
 * that a new session is needed.
 */
async function reusable(automation: Automation, { sessions, contextUsageOf }: Parts): Promise<string | undefined> {
  const {
    name,
    lastSessionId,
    lastRunAt,
    workspaceId,
    agentRuntime = DEFAULT_AGENT_RUNTIME,
    sessionMode = "daily",
  } = automation;
  const session = lastSessionId ? sessions.getSession(lastSessionId) : undefined;
  if (!session) return undefined;
  if (session.automationGraduated) {
    console.info(`[定时任务] ${name} 上次会话已被用户接管，本次自动开新会话`);
    return undefined;
  }
  // A missing runtime counts as the default on both sides, so a session without one still matches
  // an automation without one.
  if (session.workspaceId !== workspaceId || (session.agentRuntime ?? DEFAULT_AGENT_RUNTIME) !== agentRuntime)
    return undefined;
  if (sessionMode === "reuse") return session.id;
  if (!lastRunAt || !isToday(lastRunAt)) return undefined;
  const usage = await contextUsageOf(session.id);
  // An unknown usage counts as room enough. The limit itself is full: 0.69 continues, 0.7 does
  // not.
  if (usage === undefined || usage < FULL_CONTEXT) return session.id;
  // The limit is shown as "70%", a usage of 0.834 as "83.4%".
  const percent = (share: number) => `${(share * 100).toFixed(share === FULL_CONTEXT ? 0 : 1)}%`;
  console.info(`[定时任务] ${name} 上下文占用 ${percent(usage)} 已达阈值 ${percent(FULL_CONTEXT)}，本次自动开新会话`);
  return undefined;
}
