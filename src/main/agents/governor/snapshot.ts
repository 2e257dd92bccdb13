/** Where a session stands after the events of its harness log. */
import type {
  Candidate,
  HarnessDiagnostic,
  HarnessPolicy,
  HarnessTurnUsage,
  HarnessEvent,
  ToolFact,
  TurnState,
  Verification,
} from "./events";

export interface HarnessGoal {
  id: string;
  rootTaskId?: string | undefined;
  activeTaskId?: string | undefined;
  state: "active" | "paused" | "settled";
  pauseReason?: string;
  createdAt: number;
  /**
   * Each event that changes the goal moves this time forward, and currentGoalOf ranks goals by it.
   */
  updatedAt: number;
  policy: HarnessPolicy;
}

export interface HarnessTurn {
  id: string;
  goalId: string;
  activeTaskId?: string | undefined;
  state: TurnState;
  startedAt: number;
  endedAt?: number;
  endReason?: string;
  /**
   * Totals for the turn so far, as turn-watch.ts sends them with every change of state. They must
   * not be summed over events.
   */
  usage?: Partial<Record<keyof HarnessTurnUsage, number | undefined>>;
}

/**
 * The fields beside the candidate's own come from the event that first proposed it.
 */
export type GovernorCandidate = Candidate & { eventId: string; goalId: string; timestamp: number };

export interface HarnessSnapshot {
  sessionId: string;
  goals: Map<string, HarnessGoal>;
  turns: Map<string, HarnessTurn>;
  facts: Map<string, ToolFact>;
  verificationByTask: Map<string, Verification & { updatedAt: number }>;
  /** By fingerprint, in the order in which they were first proposed. */
  candidates: Map<string, GovernorCandidate>;
  /** The fingerprints of the candidates that the person went on with. */
  manuallyContinued: Set<string>;
  diagnostics: HarnessDiagnostic[];
}

const ENDS: readonly TurnState[] = ["settled", "interrupted", "failed"];
/**
 * Reaching one of these states is what gives a turn its endedAt.
 */
export const hasEnded = ({ state }: Pick<HarnessTurn, "state">): boolean => ENDS.includes(state);

/**
 * Replays the events in the order given, so a later event wins over an earlier one. Events that
 * can't be used become diagnostics instead of errors, and the replay goes on.
 */
export function foldHarnessEvents(
  sessionId: string,
  events: readonly HarnessEvent[],
  diagnostics: readonly HarnessDiagnostic[] = [],
): HarnessSnapshot {
  // The diagnostics are copied because the loop below adds to them, and the caller's array must
  // stay as it was.
  const snapshot: HarnessSnapshot = {
    sessionId,
    goals: new Map(),
    turns: new Map(),
    facts: new Map(),
    verificationByTask: new Map(),
    candidates: new Map(),
    manuallyContinued: new Set(),
    diagnostics: [...diagnostics],
  };
  const seen = new Set<string>();
  for (const event of events) {
    const { eventId } = event;
    // This test comes before the one for duplicates, so the id of a foreign event is not
    // remembered and can't shut out an own event with the same id.
    if (event.sessionId !== sessionId) {
      snapshot.diagnostics.push({ code: "invalid_event", message: `忽略属于其他会话的 Harness 事件: ${eventId}` });
    } else if (seen.has(eventId)) {
      snapshot.diagnostics.push({ code: "duplicate_event", message: `忽略重复 Harness 事件: ${eventId}` });
    } else {
      seen.add(eventId);
      apply(snapshot, event);
    }
  }
  return snapshot;
}

/**
 * The returned values only serve to leave the switch; the caller ignores them, and the snapshot is
 * changed in place.
 */
function apply(snapshot: HarnessSnapshot, event: HarnessEvent): unknown {
  const { goals, turns, candidates } = snapshot;
  const { eventId, goalId, timestamp } = event;
  // A change for a goal that was never created is dropped. A key that is present with the value
  // undefined still overwrites, which is how a goal loses its active task.
  const changeGoal = (change: Partial<HarnessGoal>) =>
    goals.has(goalId) && Object.assign(goals.get(goalId)!, change, { updatedAt: timestamp });

  switch (event.type) {
    case "goal_created":
      // Told a second time, the event replaces the whole goal: it is active again, an earlier
      // pauseReason is gone and createdAt is that of the new event. Turn setup uses this to log a
      // changed permission mode.
      return goals.set(goalId, {
        ...event.payload,
        id: goalId,
        state: "active",
        createdAt: timestamp,
        updatedAt: timestamp,
      });
    case "task_focus_changed":
      return changeGoal({ activeTaskId: event.payload.activeTaskId });
    case "turn_started": {
      const { activeTaskId } = event.payload;
      // This moves the goal's task and updatedAt but not its state, so a paused goal stays paused.
      changeGoal({ activeTaskId });
      return turns.set(event.turnId, {
        id: event.turnId,
        goalId,
        activeTaskId,
        state: "starting",
        startedAt: timestamp,
      });
    }
    case "turn_state_changed": {
      const turn = turns.get(event.turnId);
      // Without its turn_started event a turn has no record, and its changes of state are dropped.
      if (!turn) return;
      const { state, endReason, usage } = event.payload;
      if (endReason !== undefined) turn.endReason = endReason;
      // Keys are replaced, not added: modelCalls 2 followed by modelCalls 5 leaves 5.
      if (usage) turn.usage = { ...turn.usage, ...usage };
      if (hasEnded({ state })) turn.endedAt = timestamp;
      return (turn.state = state);
    }
    case "tool_fact_recorded":
      return snapshot.facts.set(event.payload.fact.id, event.payload.fact);
    case "verification_state_changed":
      return snapshot.verificationByTask.set(event.taskId, { ...event.payload, updatedAt: timestamp });
    case "goal_paused":
      return changeGoal({ state: "paused", pauseReason: event.payload.reason });
    case "goal_settled":
      return changeGoal({ state: "settled" });
    case "governor_candidate_recorded": {
      const { payload, taskId } = event;
      // The first proposal keeps its eventId and timestamp; a later one with the same fingerprint
      // changes nothing.
      if (candidates.has(payload.fingerprint)) return;
      return candidates.set(payload.fingerprint, { ...payload, eventId, goalId, taskId, timestamp });
    }
    case "manual_candidate_continued":
      return snapshot.manuallyContinued.add(event.payload.candidateFingerprint);
  }
}

/** The one that is pursued, or else the last that was. */
export function currentGoalOf({ goals }: HarnessSnapshot): HarnessGoal | undefined {
  // The spread makes a new array to sort. Goals with equal times keep their order of insertion, so
  // the one inserted later counts as newer.
  const byAge = [...goals.values()].sort((one, other) => one.updatedAt - other.updatedAt);
  // An active goal wins even if it is older: with one active at 10 and one settled at 20, the
  // first is returned. Without goals the result is undefined.
  return byAge.findLast(({ state }) => state === "active") ?? byAge.at(-1);
}
