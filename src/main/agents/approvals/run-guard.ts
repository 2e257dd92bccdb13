/** The one road of every tool call of a run: input guards, a verdict from the live mode, and the person when it says so. */
import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import {
  findTool,
  type AgentTool,
  type CanUseTool,
  type PermissionDecision,
  type ToolInput,
} from "@riziro/agent-core/contract";
import { asText, isRecord, textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { ApprovalEvent, ExitPlanModeRequest, PermissionRequest, UserQuestion } from "@riziro/shared/messages";
import {
  knownPermissionMode,
  runtimeToolEffect,
  stricterPermissionMode,
  writesFiles,
  type PermissionMode,
  saidToConsent,
} from "@riziro/shared/permissions";
import { isToolDisabled } from "@riziro/shared/presets";
import { holdsKey } from "@riziro/shared/secrets";
import type { AgentGrant } from "@riziro/shared/sessions";
import { writeTime } from "@riziro/shared/written-times";
import { MOST_COUNTED } from "./file-changes";
import type { ApprovalPorts, RunGuard, RunToGuard, ToolNotice } from "./interface";
import { guardInput, type ToolCall } from "./input-guards";
import { inspectCall, type CallPlace } from "./inspect-call";
import { describeCall, parseAllowedPrompts, parseQuestions, withDistinctQuestions } from "./request-contents";
import { READS_ONLY, verdictOn, type CallFacts } from "./verdict";
import { ABORTED, createWaitingCalls, refuse, type WaitingCalls } from "./waiting-calls";
import { newestPlan, readPlan } from "./written-plan";

export interface GuardedRun extends RunGuard {
  sessionId: string;
  waiting: WaitingCalls;
  permit(request: PermissionRequest, isForSession: boolean): void;
  factsOf(requestId: string): CallFacts | undefined;
  /** Nobody can answer for them. */
  askPerson(question: UserQuestion, signal: AbortSignal): Promise<string | undefined>;
  isForPersonAlone(requestId: string): boolean;
  /** Whether the call with which another run waits would run here unasked. */
  mayAllow(other: Pick<GuardedRun, "factsOf">, request: PermissionRequest): boolean;
  /** `isForTurn`: the session does not keep the mode. */
  approvePlan(request: ExitPlanModeRequest, wanted: PermissionMode, options?: { isForTurn: boolean }): void;
}

/** A sub-agent has a part of the task; which presets there are stays between the person and the main agent. */
const isForMainAgent = (toolName: string) => /^mcp__agent-presets__(?!preset_list$)/.test(toolName);

type CallContext = Parameters<CanUseTool>[2];
type AskingContext = Pick<CallContext, "toolUseId" | "signal">;

const isDeepStrictEqualTo = (one: AgentGrant) => (other: AgentGrant) => isDeepStrictEqual(one, other);

/**
 * What tools have answered, and commands in the background have written. The person's own words are for use, and what
 * everybody can read on the web is no secret.
 */
function resultsIn(message: SDKMessage, publicCalls: ReadonlySet<string>): string[] {
  if (message.type !== "user") return [];
  const { content } = message.message;
  const results = (Array.isArray(content) ? content : []).flatMap((block) =>
    block.type === "tool_result" && !publicCalls.has(block.tool_use_id) ? textsIn(block.content) : [],
  );
  const outputs = textsIn(content).flatMap((text) => text.match(/<task_output>[^]*?<\/task_output>/g) ?? []);
  return [...results, ...outputs];
}

export const allow = (updatedInput: ToolInput): PermissionDecision => ({ behavior: "allow", updatedInput });

const answerTo = ({ question }: UserQuestion, { updatedInput }: Extract<PermissionDecision, { behavior: "allow" }>) =>
  (updatedInput as { answers?: Record<string, string> }).answers?.[question] ?? "";

/** An agent that has waited over night takes the evening for now. */
const LATE_MS = 10 * 60_000;
function withTimeOfAnswer(decision: PermissionDecision): PermissionDecision {
  if (decision.behavior !== "allow" || !isRecord(decision.updatedInput.answers)) return decision;
  const last = Object.entries(decision.updatedInput.answers).at(-1);
  if (!last) return decision;
  // Claude's program only passes on what answers its questions.
  const time = writeTime(Math.floor(Date.now() / 60_000) * 60_000);
  const answers = { ...decision.updatedInput.answers, [last[0]]: `${String(last[1])}（回答于 ${time}）` };
  return { ...decision, updatedInput: { ...decision.updatedInput, answers } };
}

/** Of very many files not all are listed, and then each look can find others. */
const takesMore = (now: readonly string[] = [], allowed: readonly string[] = []) =>
  allowed.length < MOST_COUNTED && now.some((name) => !name.endsWith("/") && !allowed.includes(name));

interface GuardPorts extends ApprovalPorts, Pick<CallPlace, "canBringBack" | "filesMadeHere"> {
  notices: readonly ToolNotice[];
}

export function createRunGuard(run: RunToGuard, ports: GuardPorts): GuardedRun {
  const { sessionId, runId, cwd, planDirectory, policy, readsOnly } = run;
  /** The sessions whose grants hold here. */
  const holders = run.parentId ? [sessionId, run.parentId] : [sessionId];
  const emit = (event: ApprovalEvent) => ports.emit(sessionId, event);
  const waiting = createWaitingCalls(run.ledger, emit);
  const factsOfRequests = new Map<string, CallFacts>();
  const publicCalls = new Set<string>();
  const refusedNotices = new Set<ToolNotice>();
  /** Calls side by side wait for one answer. */
  const openNotices = new Map<ToolNotice, Promise<PermissionDecision>>();
  const personalRequests = new Set<string>();
  const capped = (wanted: PermissionMode) => stricterPermissionMode(knownPermissionMode(wanted), run.modeCap?.())!;

  const begunAt = Date.now();
  let offered: readonly AgentTool[] = [];
  let searchPath: string | undefined;
  let mode = capped(policy.permissionMode);
  /** Also while the agent plans of its own accord, which leaves the mode as it is. */
  let isPlanning = false;
  let lastPlanFile: string | undefined;
  let isClosed = false;

  /** The person reads that nothing is carried out, so that holds for a plan of the agent's own accord too. */
  const modeNow = () => (isPlanning && mode === "auto" ? "plan" : mode);
  const judge = (toolName: string, facts: CallFacts) =>
    verdictOn(toolName, facts, { mode: modeNow(), grants: holders.flatMap(ports.grants.of), planDirectory, readsOnly });
  const { configDir, homeDir, environmentHoldsSecret, canBringBack, filesMadeHere } = ports;
  const toolOf = ({ toolName }: ToolCall) => findTool(offered, toolName);
  async function inspect(call: ToolCall): Promise<CallFacts> {
    const ownIds = [sessionId, run.runtimeSessionId?.() ?? sessionId];
    const place = {
      cwd,
      planDirectory,
      configDir,
      homeDir,
      ownIds,
      environmentHoldsSecret,
      searchPath,
      canBringBack,
      filesMadeHere,
      begunAt,
    };
    const facts = await inspectCall(call, toolOf(call), place);
    return facts.sends && !facts.concern && run.secrets.areKnown() ? { ...facts, concern: "leak" } : facts;
  }

  function changeGrants(id: string, change: (grants: readonly AgentGrant[]) => AgentGrant[]): void {
    try {
      ports.grants.store(id, change(ports.grants.of(id)));
    } catch (error) {
      console.error(`[Agent 权限] 总是允许的范围没能保存: sessionId=${id}`, error);
    }
  }

  /** What may run unasked could send them. What is allowed from now on, is allowed by somebody who knows of them. */
  function noteSecretsRead(): void {
    const ended = (grant: AgentGrant): AgentGrant =>
      writesFiles(grant.toolName) ? grant : { ...grant, hasEnded: true };
    for (const id of holders) if (ports.grants.of(id).length > 0) changeGrants(id, (grants) => grants.map(ended));
    run.secrets.areRead();
  }
  const noteKeysOf = ({ readsKeys }: CallFacts) => void (readsKeys && !run.secrets.areKnown() && noteSecretsRead());
  const haveEnded = ({ grants = [] }: CallFacts) =>
    grants.some((grant) => holders.flatMap(ports.grants.of).some(isDeepStrictEqualTo({ ...grant, hasEnded: true })));
  const requestFor = (input: ToolInput, { toolUseId }: AskingContext) => ({
    requestId: randomUUID(),
    sessionId,
    runId,
    toolUseId,
    toolInput: structuredClone(input),
  });

  function setPlanning(active: boolean, source: "initial" | "tool" | "permission"): void {
    isPlanning = active;
    emit({ type: "plan_mode_changed", sessionId, active, source });
  }

  function keepMode(kept: PermissionMode, source: "user" | "agent"): void {
    try {
      ports.storeMode(sessionId, kept, source);
    } catch (error) {
      console.error(`[Agent 权限] 持久化 session 权限模式失败: sessionId=${sessionId}`, error);
    }
  }

  function setMode(wanted: PermissionMode): PermissionMode {
    mode = capped(wanted);
    if (isPlanning !== (mode === "plan")) setPlanning(mode === "plan", "permission");
    judgeWaitingCalls();
    return mode;
  }

  /** Questions and plans are for the person in every mode. */
  function judgeWaitingCalls(): void {
    for (const request of waiting.list()) {
      if (request.kind !== "permission") continue;
      const verdict = judge(request.toolName, factsOfRequests.get(request.requestId)!);
      if (verdict.kind === "ask") continue;
      waiting.settle(request.requestId, verdict.kind === "allow" ? allow(request.toolInput) : refuse(verdict.message));
    }
  }

  async function decide(call: ToolCall, context: CallContext): Promise<PermissionDecision> {
    const { toolName, input } = call;
    if (mode === "bypassPermissions" && !readsOnly) return allow(input);
    // The end of a command in the background can begin a turn of its own.
    if (readsOnly && input.run_in_background) return refuse(READS_ONLY);
    const facts = await inspect(call);
    if (isClosed) return refuse(ABORTED);
    lastPlanFile = facts.planFile ?? lastPlanFile;

    const verdict = judge(toolName, facts);
    if (verdict.kind === "allow") noteKeysOf(facts);
    if (verdict.kind !== "ask") return verdict.kind === "allow" ? allow(input) : refuse(verdict.message);
    if (context.beforeAsking) {
      await context.beforeAsking();
      // Meanwhile the mode may have changed, or the run ended.
      return canUseTool(toolName, input, { ...context, beforeAsking: undefined });
    }
    const described = describeCall(call, { ...facts, hasEnded: haveEnded(facts) }, toolOf(call));
    const request = { kind: "permission" as const, ...requestFor(input, context), ...described, cwd };
    factsOfRequests.set(request.requestId, facts);
    const decision = await waiting.wait(request, context.signal);
    factsOfRequests.delete(request.requestId);
    if (decision.behavior !== "allow") return decision;
    if (facts.concern === "secret") noteSecretsRead();
    else noteKeysOf(facts);
    // While it waited, a link may have taken the place of a file, or more files have come that would go. The person has
    // not allowed that.
    const { concern, removed } = await inspect(call);
    if (isClosed) return refuse(ABORTED);
    const isOther = (concern && concern !== facts.concern) || takesMore(removed, facts.removed);
    return isOther ? decide(call, context) : decision;
  }

  /** Undefined when the person knows what they have to. */
  async function askNotice(toolName: string, context: CallContext): Promise<PermissionDecision | undefined> {
    const notice = ports.notices.find((each) => each.isOpenFor(toolName));
    if (!notice) return undefined;
    if (refusedNotices.has(notice)) return refuse(notice.refusal);
    if (run.isUnattended || run.asksInReply) return refuse(notice.refusalWhenAway);
    const asked =
      openNotices.get(notice) ?? askPersonally(notice.question, context).finally(() => openNotices.delete(notice));
    openNotices.set(notice, asked);
    const decision = await asked;
    if (decision.behavior !== "allow") return decision;
    const answer = answerTo(notice.question, decision);
    const said = saidToConsent(notice.question, answer);
    // Neither yes nor no: they are asked once more.
    if (!said) return isClosed ? refuse(ABORTED) : askNotice(toolName, context);
    if (said.isWish) return refuse(`用户还没有同意，而是说：${answer}`);
    if (said.behavior === "deny") {
      refusedNotices.add(notice);
      return refuse(notice.refusal);
    }
    if (notice.isOpenFor(toolName)) notice.agreed();
    return undefined;
  }

  async function askPersonally(question: UserQuestion, context: AskingContext): Promise<PermissionDecision> {
    const request = { kind: "question" as const, ...requestFor({}, context), questions: [question] };
    personalRequests.add(request.requestId);
    const answer = waiting.wait(request, context.signal);
    return answer.finally(() => personalRequests.delete(request.requestId));
  }

  function enterPlanMode(input: ToolInput): PermissionDecision {
    setPlanning(true, "tool");
    if (mode !== "bypassPermissions") emit({ type: "enter_plan_mode", sessionId });
    judgeWaitingCalls();
    return allow(input);
  }

  async function exitPlanMode(input: ToolInput, context: CallContext): Promise<PermissionDecision> {
    // A session that is in plan mode leaves it only when the person approves, also from a chat.
    if (run.asksInReply && policy.permissionMode !== "plan") {
      // Until the next message nothing is carried out, whatever the agent makes of this.
      mode = "plan";
      return refuse(
        "对方在聊天软件里，还没有看到计划。请把完整的计划写进最终回复，请对方同意或提出修改，然后结束本轮，等待对方的下一条消息",
      );
    }
    if (mode === "bypassPermissions") {
      setPlanning(false, "tool");
      return allow(input);
    }
    const told = asText(input.plan);
    const plan = told.trim() ? told : await (lastPlanFile ? readPlan(lastPlanFile) : newestPlan(planDirectory));
    if (isClosed) return refuse(ABORTED);
    const allowedPrompts = parseAllowedPrompts(input);
    return waiting.wait({ kind: "plan", ...requestFor(input, context), allowedPrompts, plan }, context.signal);
  }

  const isForPerson = (toolName: string) =>
    ["AskUserQuestion", "ExitPlanMode"].includes(toolName) || ports.notices.some((each) => each.isOpenFor(toolName));

  const canUseTool: CanUseTool = async (toolName, input, context) => {
    if (runtimeToolEffect(toolName) === "asks the web") publicCalls.add(context.toolUseId);
    if (isForPerson(toolName)) await context.beforeAsking?.();
    const call = { toolName, input };
    const isOthers = context.subagentId !== undefined && isForMainAgent(toolName);
    const refusal = isToolDisabled(policy, toolName)
      ? `当前预设已禁用工具 ${toolName}`
      : isOthers
        ? "子 Agent 不能管理预设，请交回主 Agent"
        : await guardInput(call, cwd);
    if (isClosed || context.signal.aborted) return refuse(ABORTED);
    if (refusal) {
      console.warn(`[Agent 工具验证] 已拒绝: tool=${toolName}, mode=${mode}: ${refusal}`);
      return refuse(refusal);
    }
    // Whoever reins in a session means those too that work for it.
    const allowed = capped(mode);
    if (allowed !== mode) setMode(allowed);
    if (toolName === "EnterPlanMode") return enterPlanMode(input);
    if (toolName === "ExitPlanMode") {
      // Nobody could approve it.
      return run.modeCap?.() === "plan"
        ? refuse("父会话仍在计划模式：不要提交审批，把计划写进最终回复，由父会话汇总")
        : exitPlanMode(input, context);
    }
    if (toolName !== "AskUserQuestion") {
      const decision = await decide(call, context);
      return (decision.behavior === "allow" && (await askNotice(toolName, context))) || decision;
    }

    if (run.asksInReply) {
      return refuse(
        "对方在聊天软件里，看不到提问表单。请把问题和可选的答案写进最终回复，然后结束本轮，等待对方的下一条消息",
      );
    }
    const asked = withDistinctQuestions(input);
    const questions = parseQuestions(asked);
    // A form without a question could never be answered.
    if (questions.length === 0) return refuse("AskUserQuestion 的 questions 至少要有一个问题");
    const askedAt = Date.now();
    const decision = await waiting.wait({ kind: "question", ...requestFor(asked, context), questions }, context.signal);
    return Date.now() - askedAt < LATE_MS ? decision : withTimeOfAnswer(decision);
  };

  if (mode === "plan") {
    emit({ type: "enter_plan_mode", sessionId });
    setPlanning(true, "initial");
  }

  return {
    sessionId,
    waiting,
    offer(tools, environment = {}) {
      offered = tools;
      // Windows calls it "Path".
      searchPath = Object.entries(environment).find(([name]) => /^path$/i.test(name))?.[1];
    },
    canUseTool,
    setMode,
    hearResults(message) {
      if (!run.secrets.areKnown() && resultsIn(message, publicCalls).some(holdsKey)) noteSecretsRead();
    },
    permissionMode: modeNow,
    async askPerson(question, signal) {
      const decision = await askPersonally(question, { toolUseId: "", signal });
      return decision.behavior === "allow" ? answerTo(question, decision) : undefined;
    },
    isForPersonAlone: (requestId) => personalRequests.has(requestId),
    factsOf: (requestId) => factsOfRequests.get(requestId),
    mayAllow(other, { requestId, toolName }) {
      const facts = other.factsOf(requestId);
      return facts !== undefined && !isToolDisabled(policy, toolName) && judge(toolName, facts).kind === "allow";
    },

    permit({ requestId, toolInput }, isForSession) {
      const facts = factsOfRequests.get(requestId);
      if (waiting.settle(requestId, allow(toolInput))?.behavior !== "allow" || !isForSession || !facts?.grants) return;
      // First, so that what is allowed now outlasts it.
      noteKeysOf(facts);
      const needed = facts.grants;
      const renewed = needed.map((grant) => isDeepStrictEqualTo({ ...grant, hasEnded: true }));
      changeGrants(sessionId, (grants) => [...grants.filter((one) => !renewed.some((is) => is(one))), ...needed]);
      judgeWaitingCalls();
    },

    approvePlan({ requestId, toolInput }, wanted, { isForTurn } = { isForTurn: false }) {
      const targetMode = capped(wanted);
      if (targetMode === "plan") throw new Error("所选权限超过委派父级权限上限");
      const told = waiting.settle(requestId, { behavior: "allow", updatedInput: toolInput, targetMode });
      if (told?.behavior !== "allow") return;
      setMode(targetMode);
      if (!isForTurn) keepMode(targetMode, "user");
      emit({ type: "permission_mode_changed", mode: targetMode });
      console.info(`[IPC] ExitPlanMode 权限模式切换: ${targetMode}`);
    },

    close() {
      // The turn may end with a question about the plan, and an answer to that approves nothing.
      const isAttended = !run.isUnattended && !run.asksInReply;
      if (!isClosed && isAttended && mode !== "plan" && modeNow() === "plan") keepMode("plan", "agent");
      isClosed = true;
      waiting.refuseAll(ABORTED);
    },
  };
}
