/** `goals.json`: the goals of this root's sessions, and those that have ended. */
import { assertHere, createJsonDocument, DocumentRefusal } from "@riziro/storage/files";
import { isRecord, type EveryField } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import {
  canTransitionGoalStatus,
  GOAL_REASON_CODES,
  GOAL_STATUS_LABELS,
  isValidGoalLimits,
  type AgentGoal,
  type GoalContract,
  type GoalLifecycleEntry,
  type GoalLimits,
  type GoalStatus,
  type GoalTurnRecord,
} from "@riziro/shared/goals";
import * as z from "zod";

const VERSION = 3;
/** The oldest ones go: every change writes the whole file. */
const MOST_ARCHIVED = 200;
const LARGEST_ARCHIVE = 1_000_000;

const count = z.int().nonnegative();
const text = z.string();
const status = z.enum(Object.keys(GOAL_STATUS_LABELS) as [GoalStatus]);
const reason = z.enum(GOAL_REASON_CODES);
const usage = z.object({ inputTokens: count, outputTokens: count, totalTokens: count });

const turnRecord = z
  .object({
    iteration: z.int().positive(),
    startedAt: count,
    finishedAt: count,
    status: z.enum(["continue", "complete", "blocked"]),
    outcome: z.enum(["success", "failed", "stopped", "deferred"]).optional(),
    error: text.optional(),
    summary: text,
    evidence: z.array(text),
    usage: usage.optional(),
  } satisfies EveryField<GoalTurnRecord>)
  .refine(({ startedAt, finishedAt }) => finishedAt >= startedAt);

const lifecycleEntry = z
  .object({
    id: text,
    goalId: text,
    sessionId: text,
    from: status.nullable(),
    to: z.union([status, z.literal("cleared")]),
    reason,
    detail: text.optional(),
    revision: count,
    at: count,
    runId: text.optional(),
  } satisfies EveryField<GoalLifecycleEntry>)
  .refine(({ from, to }) => canTransitionGoalStatus(from, to));

/** Goals of earlier versions lack what has a default here. */
const storedGoal = z.object({
  id: text.min(1),
  sessionId: text.min(1),
  goal: text.min(1),
  status,
  iteration: count,
  consecutiveFailures: count,
  startedAt: count,
  updatedAt: count,
  limits: z
    .object({
      maxIterations: z.number().optional(),
      maxDurationMs: z.number().optional(),
      maxTokens: z.number().optional(),
      maxConsecutiveFailures: z.number().optional(),
    } satisfies EveryField<GoalLimits>)
    .refine(isValidGoalLimits),
  contract: z
    .object({
      verification: text.optional(),
      constraints: text.optional(),
      stopWhen: text.optional(),
    } satisfies EveryField<GoalContract>)
    .optional(),
  revision: count.default(1),
  lifecycle: z.array(lifecycleEntry).default([]),
  reasonCode: reason.optional(),
  reasonDetail: text.optional(),
  stopReason: text.optional(),
  toldPause: text.optional(),
  elapsedMs: count.optional(),
  usage: usage.optional(),
  activeRunId: text.optional(),
  turnStartedAt: count.optional(),
  waiting: z.enum(["plan_mode", "children"]).optional(),
  retry: z.object({ attempt: count, nextAt: count, error: text }).optional(),
  idleCheckin: z.object({ count, nextAt: count.optional(), paused: z.boolean().optional() }).optional(),
  history: z.array(turnRecord).optional(),
  lastSummary: text.optional(),
  lastEvidence: z.array(text).optional(),
  blockedTodoId: text.optional(),
} satisfies EveryField<AgentGoal>);

interface GoalsDocument {
  version: number;
  /** One for each session. */
  goals: AgentGoal[];
  history: AgentGoal[];
  /** Entries that are no goals. They take no other along, and stay for who can tell what they were. */
  unreadable?: unknown[];
  /** By session, what its conversation is still to hold. */
  unsaid?: Record<string, SDKMessage[]>;
}

function parse(stored: unknown): GoalsDocument {
  if (!isRecord(stored) || typeof stored.version !== "number") throw new Error("没有版本号");
  if (stored.version > VERSION) {
    throw new DocumentRefusal("Goal 状态文件损坏或版本不受支持，已保留原文件");
  }
  if (!Array.isArray(stored.goals)) throw new Error("没有 Goal 列表");
  const unreadable = Array.isArray(stored.unreadable) ? [...(stored.unreadable as unknown[])] : [];
  const goalsIn = (list: unknown): AgentGoal[] =>
    (Array.isArray(list) ? list : []).flatMap((entry: unknown) => {
      const { data } = storedGoal.safeParse(entry);
      if (!data) unreadable.push(entry);
      return data ? [data as AgentGoal] : [];
    });
  const [goals, history] = [goalsIn(stored.goals), goalsIn(stored.history)];
  const unsaid = isRecord(stored.unsaid) && { unsaid: stored.unsaid as GoalsDocument["unsaid"] };
  return { version: VERSION, goals, history, ...(unreadable.length > 0 && { unreadable }), ...unsaid };
}

/**
 * An agent reports at length, turn after turn. So the oldest goals give up the records of their turns first, and only
 * when that does not suffice themselves. The last one stays whatever its size.
 */
function fitted(archived: readonly AgentGoal[]): AgentGoal[] {
  const sizeOf = (goal: AgentGoal) => JSON.stringify(goal).length;
  let goals = archived.slice(-MOST_ARCHIVED);
  let size = goals.reduce((sum, goal) => sum + sizeOf(goal), 0);
  const last = goals.length - 1;
  goals = goals.map((goal, place) => {
    if (size <= LARGEST_ARCHIVE || place === last || !goal.history?.length) return goal;
    const shorter = withoutTurns(goal);
    size -= sizeOf(goal) - sizeOf(shorter);
    return shorter;
  });
  while (size > LARGEST_ARCHIVE && goals.length > 1) size -= sizeOf(goals.shift()!);
  return goals;
}

/** How long it has worked may be known only from them. */
function withoutTurns({ history = [], ...goal }: AgentGoal): AgentGoal {
  const worked = history.reduce((sum, { startedAt, finishedAt }) => sum + finishedAt - startedAt, 0);
  return { ...goal, elapsedMs: goal.elapsedMs ?? worked };
}

/** The goals in a file of another computer: those that go on, and those that have ended. */
export function goalsIn(stored: unknown): [live: AgentGoal[], archived: AgentGoal[]] {
  const { goals, history } = parse(stored);
  return [goals, history];
}

export type GoalsFile = ReturnType<typeof openGoalsFile>;

/** Read once; from then on what this process has written is what counts. So it is for who may write. */
export function openGoalsFile(path: string) {
  assertHere(path);
  const initial = (): GoalsDocument => ({ version: VERSION, goals: [], history: [] });
  const file = createJsonDocument<GoalsDocument>({ path, parse, initial });
  let { value } = file.read();

  function write(changes: Partial<GoalsDocument>): void {
    const next = { ...value, ...changes };
    file.write(next);
    value = next;
  }
  return {
    live: (): readonly AgentGoal[] => value.goals,
    /** The one that ended last stands last. */
    archived: (): readonly AgentGoal[] => value.history,
    saveLive: (goals: AgentGoal[]) => write({ goals }),
    unsaid: (): Readonly<Record<string, SDKMessage[]>> => value.unsaid ?? {},
    saveUnsaid(sessionId: string, messages: SDKMessage[]): void {
      const { [sessionId]: before, ...others } = value.unsaid ?? {};
      if (before || messages.length > 0)
        write({ unsaid: messages.length > 0 ? { ...others, [sessionId]: messages } : others });
    },
    archive(goal: AgentGoal): void {
      const isOther = ({ id }: AgentGoal) => id !== goal.id;
      write({
        goals: value.goals.filter(isOther),
        history: fitted([...value.history.filter(isOther), goal]),
      });
    },
    /** All at once: what earlier versions have left is looked for only until there is this file. */
    takeIn: (goals: AgentGoal[], ended: readonly AgentGoal[]) =>
      write({ goals, history: fitted([...value.history, ...ended]) }),
    /** It goes on after all. */
    takeOut(id: string): AgentGoal | undefined {
      const goal = value.history.find((each) => each.id === id);
      if (goal) write({ history: value.history.filter((each) => each !== goal) });
      return goal;
    },
  };
}
