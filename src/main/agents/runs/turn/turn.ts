/** One turn from its preparation to its last word: the same for all runtimes. */
import { randomUUID } from "node:crypto";
import { describeFailure } from "@riziro/agent-core/errors";
import type { GrowingReplies } from "@riziro/storage/growing-replies";
import { messageOf } from "@riziro/shared";
import type { SDKMessage, SDKResultMessage } from "@riziro/shared/agent-messages";
import type { RunCompletion } from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import { presetIdentity } from "@riziro/shared/presets";
import { agentRuntimeLabel } from "@riziro/shared/sessions";
import type { SessionPatch } from "../../../workplace/sessions";
import { beginCompanions } from "../companions";
import { logUnhandledError } from "../diagnostics";
import { createRunEntry, executorOf } from "../ledger/run-entry";
import type { RunLedger } from "../ledger/run-ledger";
import type { RunsPorts } from "../ports";
import { isWord, type RunRequest } from "../request/run-request";
import type { RunStream } from "../stream";
import type { RunContext } from "./admission";
import { runAttempts, type AttemptEnd } from "./attempts";
import { AgentRuntimeError, displayTextOf, errorMessageFor, interruptionRecord } from "./failure";
import { summarizeRunOutcome, type RunOutcome, type StopReason } from "./outcome";
import { isOver, type Phase } from "./phase";
import { prepareProviderQuery, type PreparedProviderQuery } from "./preparation";
import { createLeftOutside } from "./left-outside";
import { createJoiningInput, messagesOfRequest, type AddedRequest, type TakenInput } from "./joining-input";
import { changesAtEnd, changesAtStart } from "./record-changes";
import { createRuntimeSessionBinder } from "./runtime-binding";
import type { Spending } from "./spending";
import { createTranscript } from "./transcript";

export interface TurnServices {
  ports: RunsPorts;
  stream: RunStream;
  ledger: RunLedger;
  spending: Spending;
  growing: GrowingReplies<SDKMessage[]>;
}

interface TurnOrder extends RunContext {
  /** Who asked, when it was no window. */
  source?: string | undefined;
  /** The user's message is stored. */
  onAccepted(): void;
  /** The agent has answered, and the turn waits for its background tasks. It may be said several times. */
  onWaiting(progress: RunCompletion): void;
}

export interface Turn {
  readonly runId: string;
  /** Whatever the reason, it takes nothing more. */
  readonly isStopping: boolean;
  readonly isWaiting: boolean;
  /** What is said to an agent that waits begins another turn, with all that was chosen since; only the end of a task does not. */
  makesWayFor(request: RunRequest): boolean;
  makeWay(): void;
  readonly hasMadeWay: boolean;
  /** Never rejects. `drained` follows when the runtime has let go of all that it started. */
  run(): Promise<{ completion: RunCompletion; drained: Promise<void> }>;
  /** After a stop, or with `isForced`, nothing is left of what the turn has started, whatever its runtime does. */
  endProcesses(options: { isForced: boolean }): Promise<void>;
  /** When the runtime has let go, and so will read nothing more. */
  tellOfTasksAgain(): Promise<void>;
  /** When the runtime has let go. */
  endCompanions(completion: RunCompletion): Promise<void>;
  /** The first reason counts. */
  stop(reason: StopReason): void;
  join(request: AddedRequest): Promise<void>;
  permissionMode(): PermissionMode;
  setPermissionMode(mode: PermissionMode): void;
}

export function createTurn({ ports, stream, ledger, spending, growing }: TurnServices, order: TurnOrder): Turn {
  const { request, session, runtime, policy, folders, context } = order;
  const { sessionId, modelId, workspaceId, initiator, startedAt } = request;
  const { sessions } = ports;
  const adapter = ports.adapters[runtime];
  const runId = randomUUID();
  /** The session that has handed this one its work, when both do it in the same folder. */
  function colleagueId(): string | undefined {
    const parent = session.sourceDelegationId ? sessions.getSession(session.parentSessionId ?? "") : undefined;
    return parent && sessions.foldersOf(parent.id).cwd === folders.cwd ? parent.id : undefined;
  }
  /** A session that was handed work shares what it knows with the one from which that comes. */
  const sharer = () => sessions.getSession(session.rootSessionId ?? sessionId) ?? session;
  // Who waits for a turn inside the host waits for its own work, not for what an earlier one has started.
  const processes = ports.processes.openTurn(sessionId, {
    inheritsWork: initiator !== "goal" && initiator !== "automation",
    onOutput: (toolUseId, output) => stream.emitEvent(sessionId, { type: "command_output", toolUseId, output }),
  });
  const stopper = new AbortController();
  let phase: Phase = { name: "preparing" };

  const { trigger, taskId } = context;
  const executorRef = executorOf(request);
  const account = { id: runId, trigger, taskId, executorRef, runtime, sessionRef: sessionId };
  const entry = createRunEntry(ledger, account);
  const binder = createRuntimeSessionBinder(sessions, session, folders.errorsLogPath);
  const transcript = createTranscript({
    sessionId,
    runId,
    modelId,
    context,
    show(message) {
      if (message.type === "user") {
        processes.afterCall();
        guard.hearResults(message);
      }
      companions.hear(message);
      stream.emit(sessionId, { kind: "sdk_message", message });
    },
    store: (message) => sessions.enqueueMessages(sessionId, [message]),
    growing,
  });
  const leftOutside = createLeftOutside();
  const meter = spending.openMeter(sessionId, transcript.tell);
  /** The background tasks of whose end the turn was told, by the message that said so. */
  const endedTasks = new Map<string, string>();
  function noteSaid({ request: { uuid, taskNotice }, context }: TakenInput): void {
    if (taskNotice) endedTasks.set(uuid, taskNotice.taskId);
    else spending.hear(sessionId, context);
  }
  const input = createJoiningInput({
    adapter,
    transcript,
    entry,
    phase: () => phase,
    goesOn: processes.isAwaiting,
    onSaid: noteSaid,
  });
  const guard = ports.approvals.guard({
    sessionId,
    runId,
    parentId: colleagueId(),
    policy,
    cwd: folders.cwd,
    planDirectory: folders.plansDir,
    readsOnly: request.readsOnly,
    asksInReply: request.asksInReply,
    isUnattended: initiator === "automation",
    runtimeSessionId: () => sessions.getSession(sessionId)?.sdkSessionId,
    modeCap: () => sessions.permissionCapOf(sessionId),
    secrets: {
      areKnown: () => sharer().knowsSecrets === true,
      areRead: () => void sessions.updateSession(sharer().id, { knowsSecrets: true }, { inPassing: true }),
    },
    ledger: entry.approvals,
  });

  const companions = beginCompanions(ports.companions, {
    request,
    context,
    session,
    runtime,
    policy,
    folders,
    runId,
    isWord: isWord(request),
    channel: order.channel,
    chosen: order.chosen,
    stop: stopper.signal,
    emit: (event) => stream.emitEvent(sessionId, event),
    tellPerson: transcript.tell,
    endOfTask: processes.endOfTask,
    bytesWritten: processes.bytesWritten,
  });

  const environment = {
    runtime: agentRuntimeLabel(runtime),
    platform: `${process.platform} ${process.arch}`,
    model: order.request.modelId,
  };
  const heading = { sessionId, title: session.title, workspaceId, modelId, initiator };

  function changeRecord(patch: () => SessionPatch): void {
    try {
      heading.title = sessions.updateSession(sessionId, patch(), { isSoon: true, isOfTurn: true }).title;
    } catch (error) {
      console.error(`[Agent 服务] 写入会话状态失败: sessionId=${sessionId}`, error);
    }
  }

  /** Nothing more is taken. The first reason counts. */
  function leave(as: Phase): void {
    if (isOver(phase)) return;
    phase = as;
    input.close();
  }

  /** Also when it was stopped this early, the person has said what they said. */
  function start(): void {
    if (phase.name === "preparing") phase = { name: "answering" };
    entry.start();
    spending.hear(sessionId, context);
    if (request.taskNotice) endedTasks.set(request.uuid, request.taskNotice.taskId);
    // First: what stands in the record now goes back to that when the turn does.
    for (const message of messagesOfRequest(request, context)) transcript.add(message);
    changeRecord(() => changesAtStart(order, sessions.getSession(sessionId) ?? session));
    meter.lookUpPrice(order.channel, modelId);
    order.onAccepted();
    const source = order.source ?? "bridge";
    const triggerId = context.trigger.id;
    stream.emitEvent(sessionId, { type: "external_run_started", source, startedAt, runId, triggerId, ...heading });
  }

  const stopped = new Promise<void>((resolve) => stopper.signal.addEventListener("abort", () => resolve()));
  const prepare = (asked: RunContext) =>
    Promise.race([prepareProviderQuery(ports, asked, { guard, processes, meter, leftOutside }), stopped]);

  async function ask(
    asked: TakenInput["request"],
    prepared: PreparedProviderQuery | void,
    since: number,
  ): Promise<AttemptEnd> {
    const added = await Promise.race([companions.joined, stopped]);
    if (!prepared || !added) return {};
    transcript.tell(prepared.prompts.notice);
    const query = {
      ...prepared.query,
      ...added,
      canUseTool: companions.watching(prepared.query.canUseTool, prepared.query.tools),
    };
    return runAttempts({
      ...prepared,
      query,
      adapter,
      binder,
      transcript,
      meter,
      startedAt: since,
      stop: stopper.signal,
      following: (stream) => leftOutside.withNotes(companions.following(stream)),
      tellRetry(status) {
        companions.hearRetry(status);
        const told =
          "attemptData" in status ? { ...status, attemptData: { ...status.attemptData, environment } } : status;
        stream.emitEvent(sessionId, { type: "retry", ...told });
      },
      promptUuid: asked.uuid,
      onQuery: () => input.open(prepared.prompts),
    });
  }

  /** Prepared anew: hours may have passed, and a token does not last that long. */
  async function resume({ request: added, context }: TakenInput): Promise<AttemptEnd> {
    stream.emitEvent(sessionId, { type: "run_resumed", sessionId, resumedAt: Date.now() });
    const { additionalDirectories, withoutTools } = request;
    const asked = { ...added, modelId, startedAt, initiator, additionalDirectories, withoutTools };
    binder.catchUp();
    const now = sessions.getSession(sessionId) ?? session;
    return ask(asked, await prepare({ ...order, session: now, request: asked, context }), Date.now());
  }

  function tellOfWaiting(result: SDKResultMessage | undefined): void {
    const soFar: RunCompletion = {
      sessionId,
      runId,
      startedAt,
      initiator,
      messages: transcript.stored(),
      messagesScope: "run",
      stoppedByUser: false,
      resultSubtype: result?.subtype,
      backgroundTasksPending: true,
    };
    order.onWaiting(soFar);
    companions.answered(soFar);
  }

  /** A changed preset or model is for all that comes, and a turn keeps its own. */
  function hasNewChoices(): boolean {
    const { channelId, presetReference, ...now } = sessions.getSession(sessionId) ?? session;
    const isSame = !presetReference || presetIdentity(presetReference) === presetIdentity(policy.presetReference);
    return !isSame || channelId !== order.chosen.channelId || now.modelId !== order.chosen.modelId;
  }
  const makesWayFor = ({ taskNotice }: RunRequest) => phase.name === "waiting" && (!taskNotice || hasNewChoices());
  const makeWay = () => leave({ name: "making way" });

  /** Answers the end of a task that the agent hears of next; nothing when the turn is over. */
  async function waitForWork(result: SDKResultMessage | undefined): Promise<TakenInput | undefined> {
    if (isOver(phase) || !processes.isAwaiting()) return undefined;
    phase = { name: "waiting" };
    tellOfWaiting(result);
    while (!isOver(phase)) {
      const held = input.firstHeld();
      if (held && makesWayFor(held)) makeWay();
      else if (held) {
        phase = { name: "answering" };
        return input.takeHeld();
      } else if (!processes.isAwaiting()) return undefined;
      else await Promise.race([input.whenHeld(), processes.nextChange()]);
    }
    return undefined;
  }

  /** Behind a limit the end of a task is shown, and the agent hears of it with the person's next message. */
  function endAtLimit({ uuid, taskNotice }: AddedRequest): AttemptEnd | undefined {
    const limit = spending.reachedLimit(sessionId);
    // A runtime without a memory of the session need not hear the message now: its next turn is told the log.
    if (!limit || (!taskNotice && binder.resume)) return undefined;
    if (taskNotice && endedTasks.delete(uuid)) processes.tellLater(taskNotice.taskId);
    return { result: { type: "result", ...limit }, error: limit.errors[0] };
  }

  async function work(): Promise<AttemptEnd> {
    await Promise.race([ports.conversations.completeMemory(sessionId, modelId).catch(logFailedCheck), stopped]);
    binder.catchUp();
    const prepared = await prepare({ ...order, session: sessions.getSession(sessionId) ?? session });
    start();
    let end = endAtLimit(request) ?? (await ask(request, prepared, startedAt));
    while (end.error === undefined) {
      const next = await waitForWork(end.result);
      if (!next) break;
      end = endAtLimit(next.request) ?? (await resume(next));
    }
    return end;
  }

  function showFailure(error: unknown): AttemptEnd {
    if (!(error instanceof AgentRuntimeError)) logUnhandledError(executorRef, sessionId, error);
    const typed = error instanceof AgentRuntimeError ? error.typed : describeFailure(messageOf(error));
    // "Again" would send the last stored message, and that is an earlier one as long as this turn's is not stored. A
    // turn that may only read would be sent as the person's, and could do all that they may.
    const isRepeatable = phase.name !== "preparing" && !request.readsOnly;
    const actions = typed.actions.filter(({ action }) => isRepeatable || !action.startsWith("retry"));
    transcript.add(errorMessageFor({ ...typed, actions, canRetry: isRepeatable && typed.canRetry }));
    // The person may send the same message again; whoever else asked learns from the ledger that it has been tried.
    if (trigger.kind !== "user_message") entry.begin();
    return { error: displayTextOf(typed), errorCode: typed.code };
  }

  function finish({ error, errorCode, result }: AttemptEnd): RunCompletion {
    const hasStarted = phase.name !== "preparing";
    leave({ name: "ended" });
    guard.close();
    const outcome: RunOutcome =
      phase.name === "stopped"
        ? { status: "stopped", stopReason: phase.reason, startedBy: trigger.actor }
        : error === undefined
          ? { status: "completed" }
          : { status: "failed", error, errorCode };
    const summary = summarizeRunOutcome(outcome, result);
    transcript.keepUnfinished();
    if (outcome.status !== "completed") {
      const { usage: _usage, total_cost_usd: _costUsd } = meter.take();
      const figures = _usage && { _usage, _costUsd, _durationMs: Math.max(Date.now() - startedAt, 0) };
      transcript.add({ ...interruptionRecord(summary.endReasonLabel), ...figures });
    }
    if (outcome.status === "failed") console.warn(`[Agent 服务] 运行失败: sessionId=${sessionId}; ${outcome.error}`);
    entry.finish(outcome.status, outcome.status === "failed" ? outcome.error : undefined);
    changeRecord(() => changesAtEnd(order, summary, hasStarted));

    const fields = {
      ...summary,
      runId,
      eventId: `terminal:${runId}`,
      startedAt,
      persistence: transcript.persistence(),
    };
    stream.emitEvent(sessionId, { type: "run_completed", ...fields, ...heading });
    return { sessionId, messages: transcript.stored(), messagesScope: "run", ...fields, initiator };
  }

  return {
    runId,
    get isStopping() {
      return isOver(phase);
    },
    get isWaiting() {
      return phase.name === "waiting";
    },
    get hasMadeWay() {
      return phase.name === "making way";
    },
    makesWayFor,
    makeWay,
    async run() {
      const end = await work().catch(showFailure);
      return { completion: finish(end), drained: Promise.resolve(end.drained) };
    },
    stop(reason) {
      if (isOver(phase)) return;
      leave({ name: "stopped", reason });
      console.info(`[Agent 编排] 已请求中止会话: ${sessionId}`);
      stopper.abort();
      guard.close();
      processes.stop();
      try {
        adapter.abort(sessionId);
      } catch (error) {
        console.error(`[Agent 编排] 中止会话异常（已继续级联停止）: sessionId=${sessionId}`, error);
      }
    },
    endProcesses: processes.end,
    async tellOfTasksAgain() {
      if (endedTasks.size === 0) return;
      for (const { uuid = "" } of await ports.conversations.missedMessages(sessionId)) {
        const taskId = endedTasks.get(uuid);
        if (taskId) processes.tellAgain(taskId);
      }
    },
    endCompanions: companions.end,
    join: input.join,
    permissionMode: guard.permissionMode,
    setPermissionMode: (mode) => void guard.setMode(mode),
  };
}

const logFailedCheck = (error: unknown) => console.warn("[Agent 编排] 无法核对内核的会话记录:", error);
