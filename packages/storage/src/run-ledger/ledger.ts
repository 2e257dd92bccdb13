/*
 * Defines the shape of the run ledger and checks unknown data against it. Triggers, runs and
 * events refer to one another by id: a run names its trigger, an event names its run. Validation
 * therefore goes through triggers, then runs, then events, and gathers the ids of one list for the
 * next to look up. Copying is separate from checking and gives a holder runs whose fields can be
 * changed without touching the original.
 */
import { isRecord } from "@riziro/shared";
import { ACTOR_TYPES, type Actor } from "@riziro/shared/provenance";

/** Why agents ran, what became of it, and every step on the way. */
export interface RunLedgerFile {
  schemaVersion: 1;
  triggers: RunTrigger[];
  runs: AgentRun[];
  events: RunEvent[];
}

/**
 * The type comes from this list and validation reads the same list, so a kind added here is
 * accepted by both.
 */
const RUN_TRIGGER_KINDS = ["user_message", "delegation", "automation", "external_request", "resume"] as const;
export type RunTriggerKind = (typeof RUN_TRIGGER_KINDS)[number];

export interface RunTrigger {
  schemaVersion: 1;
  id: string;
  kind: RunTriggerKind;
  actor: Actor;
  createdAt: number;
  /** What led to it and who allowed it; kept as it comes. */
  source?: { type: string; id: string };
  authorization?: unknown;
}

export const FINISHED_RUN_STATUSES = ["completed", "failed", "stopped"] as const;
const runStatuses = ["queued", "running", "waiting", ...FINISHED_RUN_STATUSES] as const;
export type RunStatus = (typeof runStatuses)[number];

export interface AgentRun {
  schemaVersion: 1;
  id: string;
  taskId?: string;
  triggerId: string;
  sessionRef?: unknown;
  executorRef: string;
  /** The agent engine. */
  runtime: string;
  status: RunStatus;
  createdAt: number;
  startedAt?: number;
  finishedAt?: number;
  /** The request that the run waits for. */
  waitingFor?: RunRequestRef;
  failureReason?: string;
}

export interface RunRequestRef {
  type: string;
  id: string;
}

export interface RunEvent {
  schemaVersion: 1;
  id: string;
  runId: string;
  type: string;
  at: number;
  /** As the run had them then. */
  executorRef: string;
  runtime: string;
  triggerId?: string;
  requestRef?: RunRequestRef;
  reason?: string;
}

/**
 * A function and not a shared constant, because callers push into the arrays they get.
 */
export const emptyRunLedger = (): RunLedgerFile => ({ schemaVersion: 1, triggers: [], runs: [], events: [] });

/** Triggers and events never change once they are there. */
export function copyOfLedger(ledger: RunLedgerFile): RunLedgerFile {
  const { triggers, runs, events } = ledger;
  // Runs are copied one level deep since their status changes; objects inside a run, such as
  // `waitingFor`, are still shared with the original.
  return { ...ledger, triggers: [...triggers], runs: runs.map((run) => ({ ...run })), events: [...events] };
}

/** Throws on the first record that would leave somebody without the trigger or run that it names. */
export function validateRunLedger(ledger: unknown): asserts ledger is RunLedgerFile {
  if (!isOfThisForm(ledger) || !Array.isArray(ledger.triggers) || !Array.isArray(ledger.runs)) throw invalidForm();
  if (!Array.isArray(ledger.events)) throw invalidForm();

  const triggerIds = new Set<unknown>();
  for (const trigger of ledger.triggers as unknown[]) {
    // The form comes first: it proves that the value is a record, and only then can its fields be
    // read.
    const isValid =
      isOfThisForm(trigger) &&
      isNewId(trigger.id, triggerIds) &&
      isOneOf(RUN_TRIGGER_KINDS, trigger.kind) &&
      isRecord(trigger.actor) &&
      isOneOf(ACTOR_TYPES, trigger.actor.type) &&
      Number.isFinite(trigger.createdAt);
    if (!isValid) throw new Error("Run 日志含无效或重复 Trigger");
    // Added only after the check, so the second of two triggers with one id finds it known and
    // fails.
    triggerIds.add(trigger.id);
  }

  const runIds = new Set<unknown>();
  for (const run of ledger.runs as unknown[]) {
    const isValid =
      isOfThisForm(run) &&
      isNewId(run.id, runIds) &&
      triggerIds.has(run.triggerId) &&
      isName(run.executorRef) &&
      isName(run.runtime) &&
      isOneOf(runStatuses, run.status) &&
      Number.isFinite(run.createdAt);
    if (!isValid) throw new Error("Run 日志含无效或重复 Run");
    runIds.add(run.id);
  }

  // Events need a non-empty id but, unlike triggers and runs, may share one.
  for (const event of ledger.events as unknown[]) {
    const isValid =
      isOfThisForm(event) &&
      isName(event.id) &&
      runIds.has(event.runId) &&
      typeof event.type === "string" &&
      Number.isFinite(event.at);
    if (!isValid) throw new Error("Run 日志含无效事件");
  }
}

const invalidForm = () => new Error("Run 日志格式或 schemaVersion 无效");

function isOfThisForm(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && value.schemaVersion === 1;
}

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isNewId(value: unknown, known: ReadonlySet<unknown>): boolean {
  // An empty string is refused as an id even when it is the first.
  return isName(value) && !known.has(value);
}

function isOneOf(values: readonly unknown[], value: unknown): boolean {
  return values.includes(value);
}
