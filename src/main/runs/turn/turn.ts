/** One turn from its preparation to its last word: the same on both routes and for both runtimes. */
import { randomUUID } from "node:crypto";
import type { SDKResultMessage } from "@riziro/shared/agent-messages";
import type { AgentQueueRequest, RunCompletion } from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { SessionPatch } from "../../sessions";
import { joinCompanions } from "../companions";
import { logUnhandledError } from "../diagnostics";
import { createRunEntry } from "../ledger/run-entry";
import type { RunLedger } from "../ledger/run-ledger";
import type { RunsPorts } from "../ports";
import { describeTaskTrigger } from "../request/task-context";
import type { RunStream } from "../stream";
import type { RunContext } from "./admission";
import { runAttempts } from "./attempts";
import { AgentRuntimeError, describeRawFailure, displayTextOf, errorMessageFor } from "./failure";
import { interruptionRecord, messageOf } from "./failure";
import { summarizeRunOutcome, type RunOutcome, type StopReason } from "./outcome";
import { prepareProviderQuery } from "./preparation";
import { createQueuedInput, userMessageOf } from "./queued-input";
import { changesAtEnd, changesAtStart } from "./record-changes";
import { createRuntimeSessionBinder } from "./runtime-binding";
import { createTranscript } from "./transcript";

export interface TurnServices {
  ports: RunsPorts;
  stream: RunStream;
  ledger: RunLedger;
}

export interface TurnOrder extends RunContext {
  /** The route, as the ledger names it. */
  executorRef: string;
  /** Who asked, when it was no window. */
  source?: string | undefined;
  /** The user's message is stored. */
  onAccepted(): void;
}

export interface Turn {
  readonly runId: string;
  readonly isStopping: boolean;
  /** Never rejects. `drained` follows when the runtime has let go of all that it started. */
  run(): Promise<{ completion: RunCompletion; drained: Promise<void> }>;
  /** Ends every process that the turn has started, whatever its runtime does. */
  endProcesses(): Promise<void>;
  /** When the runtime has let go. */
  endCompany(completion: RunCompletion): Promise<void>;
  /** The first reason counts. */
  stop(reason: StopReason): void;
  queue(request: AgentQueueRequest): Promise<void>;
  permissionMode(): PermissionMode;
  setPermissionMode(mode: PermissionMode): void;
}

/**
 * Wires up the parts of one turn, which share the flags below. A turn goes through `work`, then
 * `showFailure` if that rejects, then `finish`, while `stop` and `queue` may be called from
 * outside at any point between.
 */
export function createTurn({ ports, stream, ledger }: TurnServices, order: TurnOrder): Turn {
  const { request, session, runtime, policy, folders, context, executorRef } = order;
  const { sessionId, modelId, workspaceId, initiator, startedAt } = request;
  const { sessions } = ports;
  const adapter = ports.adapters[runtime];
  const runId = randomUUID();
  // One scope for the whole turn: the query starts its processes in it, and `endProcesses` ends
  // them through it.
  const processes = ports.processes.openScope();
  const stopper = new AbortController();
  let stopReason: StopReason | undefined;
  let hasStarted = false;
  let hasEnded = false;
  // Already resolved, so a turn that ends before any query leaves nothing to wait for. `onQuery`
  // replaces it.
  let drained = Promise.resolve();

  const { trigger, taskId } = context;
  const account = { id: runId, trigger, taskId, executorRef, runtime, sessionRef: sessionId };
  const entry = createRunEntry(ledger, account);
  const binder = createRuntimeSessionBinder(sessions, session, folders.errorsLogPath);
  const transcript = createTranscript({
    ...{ sessionId, runId, modelId, context },
    show(message) {
      // `company` is declared further down. Nothing may be added to the transcript until that line
      // has run, or this throws a ReferenceError.
      company.hear(message);
      stream.emit(sessionId, { kind: "sdk_message", message });
    },
    store: (message) => sessions.enqueueMessages(sessionId, [message]),
  });
  const input = createQueuedInput(adapter, transcript, entry);
  const guard = ports.approvals.guard({
    ...{ sessionId, runId, policy, cwd: folders.cwd, planDirectory: folders.plansDir },
    // Passed as a function, so the cap is looked up when asked for and not fixed at the start as
    // the policy is.
    modeCap: () => sessions.permissionCapOf(sessionId),
    ledger: entry.approvals,
  });

  const company = joinCompanions(ports.companions, {
    ...{ request, context, session, runtime, policy, folders, runId, channel: order.channel },
    stop: stopper.signal,
    emit: (event) => stream.emitEvent(sessionId, event),
  });

  // Shared by the first and the last event. `changeRecord` refreshes the title, so each event
  // spreads this only after its record write.
  const heading = { sessionId, title: session.title, workspaceId, modelId, initiator };

  // Takes a function so that an error while building the patch is caught along with one while
  // writing it. Either is logged and the turn goes on.
  function changeRecord(patch: () => SessionPatch): void {
    try {
      heading.title = sessions.updateSession(sessionId, patch()).title;
    } catch (error) {
      console.error(`[Agent 服务] 写入会话状态失败: sessionId=${sessionId}`, error);
    }
  }

  function start(): void {
    // Set before all else, because `showFailure` offers a retry, and `finish` marks the session as
    // news, only for a turn that got here.
    hasStarted = true;
    entry.start();
    changeRecord(() => changesAtStart(order));
    if (!request.suppressUserMessagePersistence) {
      const notice = describeTaskTrigger(context);
      if (notice) transcript.add({ type: "system", subtype: "task_trigger", message: notice });
      transcript.add(userMessageOf(request));
    }
    // Comes after the transcript has the user's message, since whoever ordered the turn takes this
    // as word that it is stored.
    order.onAccepted();
    const source = order.source ?? "bridge";
    stream.emitEvent(sessionId, { type: "external_run_started", source, startedAt, runId, ...heading });
  }

  async function work(): Promise<{ error?: string | undefined; result?: SDKResultMessage | undefined }> {
    const stopped = new Promise<void>((resolve) => stopper.signal.addEventListener("abort", () => resolve()));
    // A stop during preparation wins the race with undefined and throws nothing. Preparation isn't
    // cancelled by that; its result is merely dropped.
    const prepared = await Promise.race([prepareProviderQuery(ports, order, { guard, processes }), stopped]);
    // Also when it was stopped this early, the person has said what they said.
    start();
    const added = await Promise.race([company.joined, stopped]);
    // An empty answer carries no error. `run` still reports the turn as stopped, because `stop`
    // sets its reason before it aborts.
    if (!prepared || !added) return {};
    // What the companions add is spread last, so it replaces a field of the same name in the
    // prepared query.
    return runAttempts({
      ...{ ...prepared, query: { ...prepared.query, ...added }, adapter, binder, transcript, startedAt },
      stop: stopper.signal,
      tellRetry: (status) => stream.emitEvent(sessionId, { type: "retry", ...status }),
      // Messages queued earlier have been waiting for this. A repeated attempt may call it again:
      // `drained` then follows the newer query, while a second `open` changes nothing, as the
      // promise behind it is already resolved.
      onQuery(queryDrained) {
        drained = queryDrained;
        input.open(prepared.prompts);
      },
    });
  }

  // Turns anything thrown into a message in the transcript and a text for the outcome. Only errors
  // that aren't already typed are logged as unhandled and described from their raw text.
  function showFailure(error: unknown): { error: string; result?: undefined } {
    if (!(error instanceof AgentRuntimeError)) logUnhandledError(executorRef, sessionId, error);
    const typed =
      error instanceof AgentRuntimeError ? error.typed : describeRawFailure(adapter.errorHelpers, messageOf(error));
    // "Again" means the last stored message, and that is an earlier one as long as this turn's is not stored.
    const actions = typed.actions.filter(({ action }) => hasStarted || !action.startsWith("retry"));
    transcript.add(errorMessageFor({ ...typed, actions, canRetry: hasStarted && typed.canRetry }));
    // The person may send the same message again; whoever else asked learns from the ledger that it has been tried.
    if (trigger.kind !== "user_message") entry.begin();
    return { error: displayTextOf(typed) };
  }

  // The order matters. Closing comes first, so no approval or message slips in behind the end.
  // Unfinished output is kept before the interruption record, which then stands after it, and
  // `persistence` is read once nothing more is added.
  function finish(outcome: RunOutcome, result: SDKResultMessage | undefined): RunCompletion {
    hasEnded = true;
    guard.close();
    input.close();
    const summary = summarizeRunOutcome(outcome, result);
    transcript.keepUnfinished();
    if (outcome.status !== "completed") transcript.add(interruptionRecord(summary.endReasonLabel));
    if (outcome.status === "failed") console.warn(`[Agent 服务] 运行失败: sessionId=${sessionId}; ${outcome.error}`);
    entry.finish(outcome.status, outcome.status === "failed" ? outcome.error : undefined);
    changeRecord(() => changesAtEnd(order, summary, hasStarted));

    // The event and the returned completion carry the same fields. The `eventId` is derived from
    // the run, so both name the same end: run `r1` gives `terminal:r1`.
    const fields = {
      ...summary,
      runId,
      eventId: `terminal:${runId}`,
      startedAt,
      persistence: transcript.persistence(),
    };
    stream.emitEvent(sessionId, { type: "run_completed", ...fields, ...heading });
    return { sessionId, messages: transcript.stored, messagesScope: "run", ...fields, initiator };
  }

  return {
    runId,
    get isStopping() {
      // Stays true after the end, so a finished turn is never mistaken for one that still goes on.
      return stopReason !== undefined || hasEnded;
    },
    async run() {
      const { error, result } = await work().catch(showFailure);
      // A stop outranks an error. If the abort makes the runtime throw, the turn still counts as
      // stopped, and the error text doesn't reach the ledger.
      const outcome: RunOutcome = stopReason
        ? { status: "stopped", stopReason }
        : error === undefined
          ? { status: "completed" }
          : { status: "failed", error };
      // `drained` travels inside an object on purpose. Returned directly, an async function would
      // wait for it, and the completion would be held back until the runtime had let go.
      return { completion: finish(outcome, result), drained };
    },
    stop(reason) {
      if (stopReason || hasEnded) return;
      // Must precede the abort, since `run` reads the reason to tell a stop from a failure.
      stopReason = reason;
      console.info(`[Agent 编排] 已请求中止会话: ${sessionId}`);
      input.close();
      stopper.abort();
      guard.close();
      try {
        // The signal has been sent by now, so a throw here costs only the adapter's own abort, and
        // the caller can go on stopping other things.
        adapter.abort(sessionId);
      } catch (error) {
        console.error(`[Agent 编排] 中止会话异常（已继续级联停止）: sessionId=${sessionId}`, error);
      }
    },
    endProcesses: processes.end,
    endCompany: company.end,
    queue: input.queue,
    permissionMode: guard.permissionMode,
    setPermissionMode: (mode) => void guard.setMode(mode),
  };
}
