/** When the next turn of a goal begins, and where each one leads. It knows no files, windows or runtimes. */
import { randomUUID } from "node:crypto";
import { restBeforeAttempt } from "@riziro/agent-core/errors";
import {
  DEFAULT_GOAL_LIMITS,
  getGoalControls,
  goalElapsedMs,
  isValidGoalLimits,
  mergeGoalLimits,
  reachedGoalLimit,
  transitionGoalStatus,
  type AgentGoal,
  type GoalContract,
  type GoalReasonCode,
  type GoalTransitionTarget,
  type GoalTurnRecord,
  type GoalUsage,
} from "@riziro/shared/goals";
import { startWatch } from "@riziro/shared";
import type { GoalPatch } from "@riziro/shared/messages";
import { verdictOnTurn, type GoalTurnResult } from "./verdict";

export interface GoalTurn {
  /** As it stands when the turn begins. */
  goal: AgentGoal;
  /** Nobody has said anything since the last turn, which was a while ago. */
  isCheckin: boolean;
  /** What they have said since. */
  said?: string | undefined;
}

export interface GoalRunnerPorts {
  /** No turn runs in the session. */
  isFree(sessionId: string): boolean;
  waitingFor(sessionId: string): AgentGoal["waiting"];
  /** There is a way to the session's model. */
  isReachable(sessionId: string): Promise<boolean>;
  runTurn(turn: GoalTurn): Promise<GoalTurnResult>;
  /** The session's turn is not the goal's own, but goes on with what that has handed to others. */
  isWoken(sessionId: string): boolean;
  /** Resolves when the session's turn has ended. */
  stopTurn(sessionId: string): Promise<unknown>;
  /** What the goal's turns have handed to others ends, and wakes the agent no more. */
  callOffChildren(sessionId: string): void;
  /** It must not throw. `hasMoved`: its status is new. */
  changed(goal: AgentGoal, hasMoved: boolean): void;
  /** Called before the goal is let go. When it throws, the goal stays as it was. */
  keepCleared(goal: AgentGoal): void;
  /** How long a goal rests between its turns, and how often in a row it goes on without a word of the person. */
  idleCheckin(): { intervalMs: number; maxCount: number } | undefined;
  random?(): number;
}

const GOAL_HISTORY_LIMIT = 50;

/** What the person has written during a turn is sent when it ends, and goes first. */
const BREATH_MS = 500;
const BUSY_WAIT_MS = 250;
const OBSTACLE_WAIT_MS = 1000;
const STOP_WAIT_MS = 5000;
const NO_NETWORK_WAIT_MS = 60_000;
/** A timer stands still while the machine sleeps. */
const LONGEST_WAIT_MS = 60_000;
/** Who looks every ten seconds and misses more than this has slept. */
const [LOOK_MS, SLEPT_MS] = [10_000, 60_000];

interface Pursuit {
  goal: AgentGoal;
  timer?: NodeJS.Timeout;
  /** `requests`: those that wait for the person. */
  turn?: { startedAt: number; seenAt: number; isOverruled: boolean; isInterrupted: boolean; requests: Set<string> };
  halting?: Promise<unknown>;
}

interface Move {
  to: GoalTransitionTarget;
  reason?: GoalReasonCode;
  detail?: string | undefined;
}

export const CLEARED = { status: "stopped", reasonCode: "cleared", stopReason: "cleared" } as const;
const INTERRUPTED: Move = { to: "paused", reason: "user_interrupt" };

export type GoalRunner = ReturnType<typeof createGoalRunner>;

export function createGoalRunner(ports: GoalRunnerPorts) {
  const { isFree, waitingFor, isReachable, runTurn, stopTurn, changed, random = Math.random } = ports;
  const pursuits = new Map<string, Pursuit>();
  /** The last one of each session. Its next goal counts on, so that none comes twice. */
  const revisions = new Map<string, number>();

  function pursuitOf(sessionId: string): Pursuit {
    const pursuit = pursuits.get(sessionId);
    if (!pursuit) throw new Error("当前会话没有 Goal");
    return pursuit;
  }
  function restingPursuitOf(sessionId: string): Pursuit {
    const pursuit = pursuitOf(sessionId);
    if (pursuit.turn) throw new Error("Goal runtime 仍在运行，等待其 owner 释放");
    return pursuit;
  }

  function changedGoal({ goal }: Pursuit, fields: Partial<AgentGoal>, move?: Move): AgentGoal {
    const at = Date.now();
    const next = { ...goal, ...fields, updatedAt: Math.max(at, goal.updatedAt) };
    const moved = move ? transitionGoalStatus(next, move.to, { ...move, at, runId: goal.activeRunId }) : next;
    if (moved === next) return { ...next, revision: goal.revision + 1 };
    return move?.to === "active" ? moved : { ...moved, retry: undefined, waiting: undefined, idleCheckin: undefined };
  }

  function tell(goal: AgentGoal, hasMoved: boolean): AgentGoal {
    revisions.set(goal.sessionId, goal.revision);
    changed(goal, hasMoved);
    return goal;
  }
  function change(pursuit: Pursuit, fields: Partial<AgentGoal>, move?: Move): AgentGoal {
    const before = pursuit.goal.status;
    pursuit.goal = changedGoal(pursuit, fields, move);
    return tell(pursuit.goal, pursuit.goal.status !== before);
  }

  function schedule(pursuit: Pursuit, delayMs: number, isCheckin = false): void {
    const elapsed = startWatch();
    function look(): void {
      const rest = delayMs - elapsed();
      if (rest > 0) return schedule(pursuit, rest, isCheckin);
      takeTurn(pursuit, isCheckin).catch((error: unknown) => console.error("[goal] 本轮没能开始或结束:", error));
    }
    clearTimeout(pursuit.timer);
    pursuit.timer = setTimeout(look, Math.min(delayMs, LONGEST_WAIT_MS)).unref();
  }

  /** Nobody works while the machine sleeps, so the time of the turn begins that much later. */
  function leaveOutSleep(pursuit: Pursuit): void {
    const { turn, goal } = pursuit;
    const now = Date.now();
    if (!turn) return;
    const sleptMs = now - turn.seenAt;
    turn.seenAt = now;
    if (sleptMs > SLEPT_MS && goal.turnStartedAt !== undefined)
      change(pursuit, { turnStartedAt: goal.turnStartedAt + sleptMs });
  }

  async function takeTurn(pursuit: Pursuit, isCheckin: boolean): Promise<void> {
    const { sessionId, status, iteration, idleCheckin, retry } = pursuit.goal;
    if (status !== "active" || pursuit.turn) return;
    if (!isFree(sessionId)) return schedule(pursuit, BUSY_WAIT_MS, isCheckin);
    if (retry) {
      const isWorthTrying = await isReachable(sessionId);
      // The goal was paused, somebody has spoken with the agent, or somebody else goes on with the goal.
      if (pursuit.goal.retry !== retry || pursuit.turn || pursuits.get(sessionId) !== pursuit) return;
      // A night without a network uses up no attempts.
      if (!isWorthTrying) {
        change(pursuit, { retry: { ...retry, nextAt: Date.now() + NO_NETWORK_WAIT_MS } });
        return schedule(pursuit, NO_NETWORK_WAIT_MS);
      }
    }
    if (!isFree(sessionId)) return schedule(pursuit, BUSY_WAIT_MS, isCheckin);
    const waiting = waitingFor(sessionId);
    if (waiting !== pursuit.goal.waiting) change(pursuit, { waiting });
    if (waiting) return schedule(pursuit, OBSTACLE_WAIT_MS, isCheckin);
    const limit = reachedGoalLimit(pursuit.goal);
    if (limit) return void change(pursuit, {}, { to: "budget_limited", detail: limit });

    const turn: NonNullable<Pursuit["turn"]> = {
      startedAt: Date.now(),
      seenAt: Date.now(),
      isOverruled: false,
      isInterrupted: false,
      requests: new Set(),
    };
    pursuit.turn = turn;
    const goal = change(pursuit, {
      iteration: iteration + 1,
      activeRunId: randomUUID(),
      turnStartedAt: turn.startedAt,
      ...(isCheckin && { idleCheckin: { count: (idleCheckin?.count ?? 0) + 1 } }),
    });
    const looks = setInterval(leaveOutSleep, LOOK_MS, pursuit).unref();
    const result = await runTurn({ goal, isCheckin }).catch((error: unknown): GoalTurnResult => {
      const message = (error instanceof Error && error.message) || "Goal 执行失败";
      return { status: "continue", outcome: "failed", summary: message, error: message, evidence: [] };
    });
    clearInterval(looks);
    leaveOutSleep(pursuit);
    pursuit.turn = undefined;
    const atRest = { activeRunId: undefined, turnStartedAt: undefined };
    if (result.outcome === "deferred" && !turn.isOverruled) {
      change(pursuit, { ...atRest, iteration }, turn.isInterrupted ? INTERRUPTED : undefined);
      return turn.isInterrupted ? undefined : schedule(pursuit, BUSY_WAIT_MS, isCheckin);
    }
    endTurn(pursuit, result, turn, {
      ...atRest,
      elapsedMs: goalElapsedMs(pursuit.goal, Date.now()),
      usage: sumOf(pursuit.goal.usage, result.usage),
    });
  }

  function endTurn(
    pursuit: Pursuit,
    result: GoalTurnResult,
    { startedAt, isOverruled, isInterrupted }: NonNullable<Pursuit["turn"]>,
    cost: Partial<AgentGoal>,
  ): void {
    const { goal } = pursuit;
    // The goal was paused or stopped meanwhile, or the session has gone: only what the turn has cost still counts.
    if (isOverruled) return void change(pursuit, cost);
    const { status, outcome, summary, evidence, error, usage } = result;
    if (outcome === "stopped" || (isInterrupted && result.hindrance)) return void change(pursuit, cost, INTERRUPTED);
    if (result.hindrance) return retryLater(pursuit, result, { ...cost, iteration: goal.iteration - 1 });

    const { consecutiveFailures, ...verdict } = verdictOnTurn(result, { ...goal, ...cost });
    const record: GoalTurnRecord = {
      iteration: goal.iteration,
      startedAt,
      finishedAt: Math.max(Date.now(), startedAt),
      status,
      outcome,
      summary,
      evidence,
      error,
      usage,
    };
    const { to, detail } = verdict;
    change(
      pursuit,
      {
        ...cost,
        consecutiveFailures,
        retry: undefined,
        lastSummary: summary,
        lastEvidence: evidence,
        history: [...(goal.history ?? []), record].slice(-GOAL_HISTORY_LIMIT),
      },
      to && { to, detail },
    );
    // The stop came when the turn had ended by itself.
    if (!to && isInterrupted) change(pursuit, {}, INTERRUPTED);
    else if (!to) goOn(pursuit);
  }

  /** A run that broke off is no turn of the agent's, but it has cost time and tokens. */
  function retryLater(pursuit: Pursuit, { hindrance, error, summary }: GoalTurnResult, cost: Partial<AgentGoal>): void {
    const detail = error || summary;
    const attempt = (pursuit.goal.retry?.attempt ?? 0) + 1;
    const delay = restBeforeAttempt(attempt, random);
    if (hindrance === "lasting" || !delay) {
      const reason = hindrance === "lasting" ? "run_error" : "retry_exhausted";
      return void change(pursuit, cost, { to: "paused", reason, detail });
    }
    change(pursuit, { ...cost, retry: { attempt, nextAt: Date.now() + delay, error: detail } });
    schedule(pursuit, delay);
  }

  function goOn(pursuit: Pursuit): void {
    const rest = ports.idleCheckin();
    if (!rest) return schedule(pursuit, BREATH_MS);
    const { count = 0 } = pursuit.goal.idleCheckin ?? {};
    if (count >= rest.maxCount) return void change(pursuit, { idleCheckin: { count, paused: true } });
    change(pursuit, { idleCheckin: { count, nextAt: Date.now() + rest.intervalMs } });
    schedule(pursuit, rest.intervalMs, true);
  }

  async function halt(sessionId: string, to: "paused" | "stopped"): Promise<AgentGoal> {
    const pursuit = pursuitOf(sessionId);
    // A second click, or another mind: it may take seconds.
    if (pursuit.halting) await pursuit.halting;
    if (pursuit.goal.status === to) return pursuit.goal;
    const { canPause, canStop } = getGoalControls(pursuit.goal);
    if (to === "paused" && !canPause) throw new Error("当前 Goal 不能暂停");
    if (to === "stopped" && !canStop) throw new Error("当前 Goal 不能停止");
    const reason = to === "paused" ? "user_pause" : "user_stop";
    clearTimeout(pursuit.timer);
    ports.callOffChildren(sessionId);
    if (pursuit.turn) pursuit.turn.isOverruled = true;
    else if (!ports.isWoken(sessionId)) return change(pursuit, {}, { to, reason });
    change(pursuit, {}, { to: "stopping", reason });
    const timeUp = Promise.withResolvers<void>();
    const timer = setTimeout(timeUp.resolve, STOP_WAIT_MS);
    pursuit.halting = Promise.race([stopTurn(sessionId).catch(() => {}), timeUp.promise]);
    await pursuit.halting;
    pursuit.halting = undefined;
    clearTimeout(timer);
    return pursuit.goal.status === "stopping" ? change(pursuit, {}, { to, reason }) : pursuit.goal;
  }

  function resume(sessionId: string): AgentGoal {
    const pursuit = restingPursuitOf(sessionId);
    const { status } = pursuit.goal;
    const limit = reachedGoalLimit(pursuit.goal);
    if (!getGoalControls(pursuit.goal).canResume && !limit) {
      throw new Error("只有暂停、阻塞、失败、停止或预算耗尽的 Goal 才能恢复");
    }
    if (["active", "stopping", "completed"].includes(status)) throw new Error("当前 Goal 不能恢复");
    if (limit) {
      if (status !== "budget_limited") change(pursuit, {}, { to: "budget_limited", detail: limit });
      throw new Error(`Goal 预算不足：${limit}`);
    }
    change(pursuit, { consecutiveFailures: 0 }, { to: "active", reason: "resumed" });
    schedule(pursuit, 0);
    return pursuit.goal;
  }

  return {
    get: (sessionId: string): AgentGoal | undefined => pursuits.get(sessionId)?.goal,
    list: (): AgentGoal[] => [...pursuits.values()].map(({ goal }) => goal),

    /** Somebody else goes on with them. */
    forget(): void {
      for (const { timer } of pursuits.values()) clearTimeout(timer);
      pursuits.clear();
    },

    /** What an earlier host has left. What it was working on is paused, and nothing begins by itself. */
    restore(stored: readonly AgentGoal[]): void {
      const ofTurn = { activeRunId: undefined, turnStartedAt: undefined };
      const idle = { ...ofTurn, retry: undefined, waiting: undefined, idleCheckin: undefined };
      for (const goal of stored) {
        const { sessionId, status, activeRunId: runId } = goal;
        if (pursuits.has(sessionId)) continue;
        const isInterrupted = status === "active" || status === "stopping";
        const restart = { at: Date.now(), reason: "app_restart", detail: "app_restart", runId } as const;
        const restored = { ...(isInterrupted ? transitionGoalStatus(goal, "paused", restart) : goal), ...idle };
        pursuits.set(sessionId, { goal: restored });
        revisions.set(sessionId, restored.revision);
      }
    },

    tellAgain: (sessionId: string): void => void change(pursuitOf(sessionId), {}),

    /** Whoever is away has heard why it rests. */
    noteTold(sessionId: string): void {
      const pursuit = pursuitOf(sessionId);
      change(pursuit, { toldPause: pursuit.goal.lifecycle.at(-1)?.id });
    },

    start(sessionId: string, objective: string, contract?: GoalContract): AgentGoal {
      const before = pursuits.get(sessionId);
      if (before?.turn) throw new Error("该会话已有正在运行的 Goal");
      if (before && before.goal.status !== "completed") {
        throw new Error("该会话已有未完成的 Goal，请先恢复或清除它");
      }
      const [id, at, revision] = [randomUUID(), Date.now(), (revisions.get(sessionId) ?? 0) + 1];
      const entry = { goalId: id, sessionId, from: null, to: "active", reason: "created", revision, at } as const;
      const pursuit: Pursuit = {
        goal: {
          id,
          sessionId,
          goal: objective.trim(),
          status: "active",
          iteration: 0,
          consecutiveFailures: 0,
          startedAt: at,
          updatedAt: at,
          limits: { ...DEFAULT_GOAL_LIMITS },
          contract,
          revision,
          reasonCode: "created",
          lifecycle: [{ id: `${id}:${revision}`, ...entry }],
          elapsedMs: 0,
          history: [],
        },
      };
      pursuits.set(sessionId, pursuit);
      tell(pursuit.goal, true);
      schedule(pursuit, 0);
      return pursuit.goal;
    },

    pause: (sessionId: string) => halt(sessionId, "paused"),
    stop: (sessionId: string) => halt(sessionId, "stopped"),
    resume,
    /** The person has stopped the agent: at this, at something else, or between two turns. False when it rests anyway. */
    interrupt(sessionId: string): boolean {
      const pursuit = pursuits.get(sessionId);
      if (pursuit?.goal.status !== "active") return false;
      clearTimeout(pursuit.timer);
      ports.callOffChildren(sessionId);
      if (pursuit.turn) pursuit.turn.isInterrupted = true;
      else change(pursuit, {}, INTERRUPTED);
      return true;
    },

    update(sessionId: string, patch: GoalPatch): AgentGoal {
      const pursuit = restingPursuitOf(sessionId);
      const { goal, contract, limits } = pursuit.goal;
      if (!getGoalControls(pursuit.goal).canEdit) throw new Error("运行中的 Goal 不能更新");
      const merged = mergeGoalLimits(limits, patch.limits ?? {});
      if (!isValidGoalLimits(merged)) throw new Error("Goal 预算必须为有效正数；轮次与 token 必须为整数");
      return change(pursuit, { goal: patch.goal ?? goal, contract: patch.contract ?? contract, limits: merged });
    },

    clear(sessionId: string): AgentGoal {
      const pursuit = restingPursuitOf(sessionId);
      if (!getGoalControls(pursuit.goal).canClear) throw new Error("运行中的 Goal 不能直接清除");
      const cleared = changedGoal(pursuit, {}, { to: "cleared", detail: "cleared" });
      ports.keepCleared(cleared);
      clearTimeout(pursuit.timer);
      pursuits.delete(sessionId);
      return tell(cleared, true);
    },

    /** The person has spoken with the agent, and it has answered: a goal that rests, or waits to try again, goes on. */
    noteUserActivity(sessionId: string): void {
      const pursuit = pursuits.get(sessionId);
      if (pursuit?.goal.status !== "active" || pursuit.turn) return;
      const { idleCheckin, retry } = pursuit.goal;
      if (!idleCheckin && !retry) return;
      change(pursuit, { retry: undefined, ...(idleCheckin && { idleCheckin: { count: 0 } }) });
      schedule(pursuit, 0);
    },

    /** While its turn waits for the person, its time stands still. */
    noteRequest(sessionId: string, requestId: string, isOpen: boolean): void {
      const pursuit = pursuits.get(sessionId);
      const requests = pursuit?.turn?.requests;
      if (!pursuit || !requests) return;
      leaveOutSleep(pursuit);
      const wasWaiting = requests.size > 0;
      if (isOpen) requests.add(requestId);
      else requests.delete(requestId);
      const isWaiting = requests.size > 0;
      if (isWaiting === wasWaiting) return;
      const now = Date.now();
      const elapsedMs = goalElapsedMs(pursuit.goal, now);
      change(pursuit, { elapsedMs, turnStartedAt: isWaiting ? undefined : now });
    },

    /** What its children have used, and the turns that they have woken it for. */
    addCost(sessionId: string, usage: GoalUsage | undefined): void {
      const pursuit = pursuits.get(sessionId);
      if (!pursuit || !usage || ["completed", "stopped"].includes(pursuit.goal.status)) return;
      change(pursuit, { usage: sumOf(pursuit.goal.usage, usage) });
    },

    /** A rewind or its undo has made this of it. Without a goal the session has none any more. */
    putBack(sessionId: string, goal: AgentGoal | undefined): void {
      const pursuit = pursuits.get(sessionId);
      clearTimeout(pursuit?.timer);
      // Its last turn is only just coming to its end.
      if (pursuit?.turn) pursuit.turn.isOverruled = true;
      const revision = Math.max(revisions.get(sessionId) ?? 0, goal?.revision ?? 0) + 1;
      if (!goal) {
        pursuits.delete(sessionId);
        if (pursuit) tell({ ...pursuit.goal, ...CLEARED, revision }, true);
        return;
      }
      const next = pursuit ?? { goal };
      next.goal = { ...goal, revision, updatedAt: Date.now() };
      pursuits.set(sessionId, next);
      tell(next.goal, false);
      if (goal.status === "active") goOn(next);
    },

    /** At the quit. The turns themselves are ended by who runs them. */
    pauseAll(): void {
      for (const pursuit of pursuits.values()) {
        if (pursuit.goal.status !== "active" && pursuit.goal.status !== "stopping") continue;
        clearTimeout(pursuit.timer);
        if (pursuit.turn) pursuit.turn.isOverruled = true;
        change(pursuit, {}, { to: "paused", reason: "app_restart", detail: "app_restart" });
      }
    },
  };
}

function sumOf(one: GoalUsage | undefined, other: GoalUsage | undefined): GoalUsage | undefined {
  if (!one || !other) return one ?? other;
  return {
    inputTokens: one.inputTokens + other.inputTokens,
    outputTokens: one.outputTokens + other.outputTokens,
    totalTokens: one.totalTokens + other.totalTokens,
  };
}
