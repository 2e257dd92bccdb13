/** A session has at most one owner, and none keeps it for good. */
import type { DesktopWindow } from "@riziro/desktop";
import { messageOf } from "@riziro/shared";
import type { RunCompletion } from "@riziro/shared/messages";
import { logUnhandledError } from "../diagnostics";
import { unlessBroken } from "../ledger/run-entry";
import type { RunRequest } from "../request/run-request";
import { TurnRefusal } from "../request/validate-request";
import { resolveRunContext, withRoutedModel, type RunContext } from "./admission";
import { createImposedModes } from "./imposed-modes";
import { summarizeRunOutcome, type StopReason } from "./outcome";
import { createTurn, type Turn, type TurnServices } from "./turn";

/** Who waits for a turn: a window, or a caller inside the host. */
export interface Asker {
  window?: DesktopWindow;
  /** The asker tells the person of a refusal itself, as a window does. */
  tellsRefusals?: boolean;
  source?: string | undefined;
  /** The asker wants the work done: when another turn takes over from one that waits, it hears of that one's end. */
  staysForWork?: boolean;
  /** The asker waits no longer for a Core, which may still work on it then. */
  limitMs?: number;
  /** The user's message is stored, by this turn or by an earlier one. */
  onAccepted?(): void;
  onError?(message: string): void;
  onComplete?(completion: RunCompletion): void;
}

export interface SessionOwner extends Pick<
  Turn,
  "runId" | "isStopping" | "isWaiting" | "makesWayFor" | "hasMadeWay" | "join" | "permissionMode" | "setPermissionMode"
> {
  /** Resolves when the session is free again. Rejects when its runtime had to be killed for that. */
  stopAndWait(reason: StopReason): Promise<void>;
  /** Resolves when the session is free again. */
  released: Promise<unknown>;
  /** For one whose message has joined the turn: they hear of its end too. */
  addAsker(asker: Asker): void;
  /** For another turn, which begins when the session is free. It gets those who stay for the work. */
  handOver(): Heirs;
}

interface Heirs {
  askers: Asker[];
  /** When the other turn is refused after all. */
  tellOfEnd(): void;
}

export interface Turns {
  /** Resolves when the session is free again. Rejects, with nothing stored or told, when the turn is refused. */
  run(request: RunRequest, asker: Asker): Promise<void>;
  /** For an asker that hears of a refusal as of any other failure. */
  reportRefusal(request: RunRequest, asker: Asker, refusal: unknown): void;
  ownerOf(sessionId: string): SessionOwner | undefined;
  /** At the quit, when the locks let no other turn begin. */
  stopAll(): Promise<unknown>;
}

const STOP_DEADLINE_MS = 15_000;

export function createTurns(services: TurnServices, onStarted: (turn: RunContext) => unknown): Turns {
  const { ports, stream, ledger } = services;
  const { locks } = ports;
  /** Sessions that were asked last by who sees only the reply: what their child sessions bring back is for them too. */
  const askedForReply = new Set<string>();
  const imposedModes = createImposedModes(ports.sessions);

  const errorOf = ({ outcomeStatus, resultErrors }: RunCompletion) =>
    outcomeStatus === "failed" ? resultErrors?.[0] : undefined;
  function report({ sessionId }: RunRequest, askers: Asker[], completion: RunCompletion): void {
    const error = errorOf(completion);
    if (error) stream.emit(sessionId, { kind: "run_error", error });
    stream.emit(sessionId, { kind: "run_complete", completion });
    tell(askers, completion);
  }
  function tell(askers: Asker[], completion: RunCompletion): void {
    const error = errorOf(completion);
    for (const asker of askers) {
      if (error) observe(() => asker.onError?.(error));
      observe(() => asker.onComplete?.(completion));
    }
  }

  /** True when the runtime let go in time. */
  async function waitForDrain(sessionId: string, drained: Promise<void>): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const deadline = new Promise<boolean>((resolve) => (timer = setTimeout(resolve, STOP_DEADLINE_MS, false)));
    const isInTime = await Promise.race([drained.then(() => true), deadline]);
    clearTimeout(timer);
    if (!isInTime) console.error(`[Agent 服务] 停止超时，强制结束会话的进程: sessionId=${sessionId}`);
    return isInTime;
  }

  async function run(asked: RunRequest, asker: Asker, others: Asker[] = []): Promise<void> {
    const given = imposedModes.addedTo(asked);
    const { sessionId } = given;
    if (locks.isClosed) throw new Error("Riziro 正在退出，消息没有发送");
    const held = ports.sessions.refusalFor(sessionId);
    if (held) throw new TurnRefusal("AGENT_SESSION_BUSY", held);
    const resolved = resolveRunContext(ports, given);
    const owner = locks.turnOf(sessionId);
    if (unlessBroken(() => ledger.findByTrigger(resolved.context.trigger.id))) {
      if (!owner) stream.emitEvent(sessionId, { type: "run_idle", sessionId });
      return asker.onAccepted?.();
    }
    if (owner?.makesWayFor(given)) return takeOver(owner, given, asker);
    if (owner) {
      console.warn(`[Agent 编排] 会话 ${sessionId} 正在${owner.isStopping ? "停止" : "处理中"}，拒绝新请求`);
      const state = owner.isStopping ? "会话正在停止，请稍候再发送" : "上一条消息仍在处理中，请稍候再发送";
      throw new TurnRefusal("AGENT_SESSION_BUSY", state);
    }

    const { request } = resolved;
    if (request.initiator === "delegation") request.asksInReply ??= askedForReply.has(sessionId);
    else if (request.asksInReply) askedForReply.add(sessionId);
    else askedForReply.delete(sessionId);
    imposedModes.note(given);

    const backlog = stream.open(sessionId, asker.window);
    const hideWork = ports.sessions.showWork(sessionId);
    const released = Promise.withResolvers<boolean>();
    let askers = [asker, ...others];
    let isInTime = true;
    let free: (() => void) | undefined;
    try {
      const turn = createTurn(services, {
        ...withRoutedModel(ports, resolved),
        source: asker.source,
        onWaiting: (progress) => report(given, askers, progress),
        onAccepted() {
          observe(() => asker.onAccepted?.());
          // What its children have to say is not what a session is about.
          if (!given.taskNotice && given.initiator !== "delegation") observe(() => onStarted(resolved));
        },
      });
      const control: Omit<SessionOwner, keyof Turn> = {
        async stopAndWait(reason) {
          // A session that is stopped takes its children along, but it is the quit that ends them all.
          turn.stop(locks.isClosed ? "quit" : reason);
          if (!(await released.promise)) throw new Error(`停止 Agent 会话超时: ${sessionId}`);
          // A message that has just been sent is stopped too, though its turn could only begin now.
          if (turn.hasMadeWay) await locks.turnOf(sessionId)?.stopAndWait(reason);
        },
        released: released.promise,
        addAsker: (other) => void askers.push(other),
        handOver() {
          const heirs = askers.filter(({ staysForWork }) => staysForWork);
          askers = askers.filter(({ staysForWork }) => !staysForWork);
          turn.makeWay();
          return { askers: heirs, tellOfEnd: () => tell(heirs, completion) };
        },
      };
      free = locks.giveToTurn(sessionId, Object.assign(turn, control));
      const { completion, drained } = await turn.run();
      // The windows know that it has answered, and see the next turn begin.
      if (turn.hasMadeWay) tell(askers, completion);
      else report(given, askers, completion);
      isInTime = await waitForDrain(sessionId, drained);
      await turn.endProcesses({ isForced: !isInTime });
      await turn.tellOfTasksAgain().catch(logObserverFailure);
      await turn.endCompanions({ ...completion, ...(turn.hasMadeWay && { backgroundTasksPending: true }) });
    } finally {
      free?.();
      hideWork();
      stream.emitEvent(sessionId, { type: "run_idle", sessionId });
      backlog.close();
      released.resolve(isInTime);
    }
  }

  async function takeOver(owner: SessionOwner, given: RunRequest, asker: Asker): Promise<void> {
    const { askers, tellOfEnd } = owner.handOver();
    // Others who wait for the session have begun to later, and come later.
    await owner.released;
    await run(given, asker, askers).catch((refusal: unknown) => {
      tellOfEnd();
      throw refusal;
    });
  }

  return {
    run: (request, asker) => run(request, asker),

    reportRefusal(request, asker, refusal) {
      const { sessionId, startedAt, initiator } = request;
      if (!(refusal instanceof TurnRefusal)) logUnhandledError("runAgentHeadless", sessionId, refusal);
      const error = refusal instanceof TurnRefusal ? refusal.reason : messageOf(refusal);
      const summary = summarizeRunOutcome({ status: "failed", error });
      report(request, [asker], { sessionId, messages: [], ...summary, startedAt, initiator });
    },

    ownerOf: locks.turnOf,

    stopAll() {
      const owners = locks.turns();
      if (owners.length > 0) console.info(`[Agent 编排] 正在请求中止所有活跃会话 (${owners.length} 个)...`);
      return Promise.allSettled(owners.map((owner) => owner.stopAndWait("quit")));
    },
  };
}

/** Whatever an observer does, the turn goes on to its end. */
function observe(step: () => unknown): void {
  try {
    void Promise.resolve(step()).catch(logObserverFailure);
  } catch (error) {
    logObserverFailure(error);
  }
}

const logObserverFailure = (error: unknown) => console.error("[Agent Runtime] 观察者异常，继续交付终态:", error);
