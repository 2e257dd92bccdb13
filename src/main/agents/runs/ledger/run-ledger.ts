/** The durable history of runs: what set each off, and how it went. A trigger has at most one run. */
import { randomUUID } from "node:crypto";
import {
  copyOfLedger,
  FINISHED_RUN_STATUSES,
  type AgentRun,
  type RunEvent,
  type RunLedgerFile,
  type RunLedgerStore,
  type RunRequestRef,
  type RunTrigger,
  type RunTriggerKind,
} from "@riziro/storage/run-ledger";
import { errorCode } from "@riziro/storage/files";
import { createSoon } from "@riziro/storage/work";
import type { Actor } from "@riziro/shared/provenance";

export type FinishedStatus = (typeof FINISHED_RUN_STATUSES)[number];
export type NewRun = Pick<AgentRun, "id" | "executorRef" | "runtime" | "sessionRef" | "taskId"> & {
  trigger: RunTrigger;
};

/** Nothing changes a run that has finished. Refusals, and failures of the store, are thrown. */
export interface RunLedger {
  begin(run: NewRun): { run: AgentRun; deduplicated: boolean };
  start(runId: string): AgentRun;
  /** False when the run has finished, or the trigger belongs to another one. */
  attachInput(runId: string, trigger: RunTrigger): boolean;
  wait(runId: string, requestRef: RunRequestRef): AgentRun;
  resume(runId: string, trigger: RunTrigger): AgentRun;
  finish(runId: string, end: { status: FinishedStatus; error?: string | undefined }): AgentRun;
  /** Several of these steps with one write. */
  together(steps: () => void): void;
  findByTrigger(triggerId: string): AgentRun | undefined;
  /** Ends the runs that an earlier process left behind. Nothing of them is done again. */
  reconcileInterrupted(): { run: AgentRun; startedBy: Actor | undefined }[];
}

const BEGINNINGS_WAIT_MS = 200;

export function createRunLedger(store: RunLedgerStore): RunLedger {
  let inHand: RunLedgerFile | undefined;
  /**
   * An agent's orders to others come by the dozen, and nobody looks them up: those of one moment share a write, and how they
   * begin waits a little longer. Here they stay until the disk has them.
   */
  let unwritten: { ledger: RunLedgerFile; handovers: number } | undefined;
  const writeSoon = createSoon("[Agent 服务] 写入 Run 日志", () => {
    if (!unwritten && unsavedEnds.size === 0) return;
    try {
      write(load(), { sharesFlush: true });
    } catch (error) {
      // A refusal that is not the disk's would come for ever, for all that is written later too.
      if (errorCode(error) === undefined) unwritten = undefined;
      throw error;
    }
  });
  /** By run: how those have ended whose end the disk did not take yet. It is tried again, and written with the next change. */
  const unsavedEnds = new Map<string, RunEnd>();

  function load(): RunLedgerFile {
    // A Core may have had it meanwhile.
    if (unwritten?.handovers !== store.handovers()) unwritten = undefined;
    // A copy: a step that fails leaves nothing in what is still to be written.
    const ledger = unwritten ? copyOfLedger(unwritten.ledger) : store.load();
    for (const run of ledger.runs) {
      const known = unsavedEnds.get(run.id);
      if (known && !isFinished(run)) end(ledger, run, known);
    }
    return ledger;
  }

  function write(ledger: RunLedgerFile, options: { sharesFlush: boolean }): void {
    store.save(ledger, options);
    unwritten = undefined;
    unsavedEnds.clear();
  }

  function save(ledger: RunLedgerFile, eventsBefore: number): void {
    const kinds = kindsOfChanged(ledger, eventsBefore);
    if (kinds.every((kind) => kind === "delegation")) {
      unwritten = { ledger, handovers: store.handovers() };
      return writeSoon(unsavedEnds.size > 0 ? 0 : BEGINNINGS_WAIT_MS);
    }
    // After a power cut too, an automation and another program look here whether their trigger has run, and run it if not.
    const sharesFlush = !kinds.some((kind) => kind === "automation" || kind === "external_request");
    try {
      write(ledger, { sharesFlush });
    } catch (error) {
      writeSoon();
      throw error;
    }
  }

  /** Every change leaves an event, so a step without one has nothing to save. */
  function change<Result>(step: (ledger: RunLedgerFile) => Result): Result {
    if (inHand) return step(inHand);
    const ledger = (inHand = load());
    try {
      const eventsBefore = ledger.events.length;
      const result = step(ledger);
      const isChanged = ledger.events.length > eventsBefore || unsavedEnds.size > 0;
      if (isChanged) save(ledger, eventsBefore);
      return result;
    } finally {
      inHand = undefined;
    }
  }

  const changeRun = (runId: string, step: (run: AgentRun, ledger: RunLedgerFile) => void) =>
    change((ledger) => {
      const run = ledger.runs.find(({ id }) => id === runId);
      if (!run) throw new Error(`Run ${runId} 不存在`);
      if (!isFinished(run)) step(run, ledger);
      return run;
    });

  return {
    begin: ({ trigger, ...identity }) =>
      change((ledger) => {
        const known = runOfTrigger(ledger, trigger.id);
        if (known) return { run: known, deduplicated: true };
        if (ledger.runs.some(({ id }) => id === identity.id)) throw new Error(`Run ${identity.id} 已存在，不能覆盖`);
        if ([identity.id, trigger.id, identity.executorRef, identity.runtime].some((name) => !name.trim())) {
          throw new Error("Run、Trigger、执行者和 Runtime 必须具有稳定身份");
        }
        const run: AgentRun = {
          schemaVersion: 1,
          ...identity,
          triggerId: trigger.id,
          status: "queued",
          createdAt: Date.now(),
        };
        ledger.triggers.push(trigger);
        ledger.runs.push(run);
        note(ledger, run, "queued", { triggerId: trigger.id });
        return { run, deduplicated: false };
      }),

    start: (runId) =>
      changeRun(runId, (run, ledger) => {
        if (run.status !== "queued") return;
        run.status = "running";
        run.startedAt = Date.now();
        note(ledger, run, "started");
      }),

    attachInput(runId, trigger) {
      let isAttached = false;
      changeRun(runId, (run, ledger) => {
        const known = runOfTrigger(ledger, trigger.id);
        isAttached = !known || known === run;
        if (known) return;
        ledger.triggers.push(trigger);
        note(ledger, run, "input_attached", { triggerId: trigger.id });
      });
      return isAttached;
    },

    wait: (runId, requestRef) =>
      changeRun(runId, (run, ledger) => {
        if (run.status === "queued") throw new Error(`Run ${runId} 尚未开始，不能等待`);
        if (run.waitingFor?.type === requestRef.type && run.waitingFor.id === requestRef.id) return;
        run.status = "waiting";
        run.waitingFor = requestRef;
        note(ledger, run, "waiting", { requestRef });
      }),

    resume(runId, trigger) {
      if (trigger.kind !== "resume") throw new Error("恢复 Run 必须使用 resume Trigger");
      return changeRun(runId, (run, ledger) => {
        const known = runOfTrigger(ledger, trigger.id);
        if (known === run) return;
        if (known) throw new Error(`Trigger ${trigger.id} 已属于另一个 Run`);
        if (run.status !== "waiting") throw new Error(`Run ${runId} 未处于等待状态，不能恢复`);
        ledger.triggers.push(trigger);
        note(ledger, run, "resumed", { triggerId: trigger.id, requestRef: run.waitingFor });
        run.status = "running";
        delete run.waitingFor;
      });
    },

    finish: (runId, { status, error }) =>
      changeRun(runId, (run, ledger) => {
        if (run.status === "queued" && status === "completed") {
          throw new Error(`排队中的 Run ${runId} 尚未启动，不能完成`);
        }
        const itsEnd = { status, reason: error, at: Date.now() };
        unsavedEnds.set(runId, itsEnd);
        end(ledger, run, itsEnd);
      }),

    together: (steps) => change(steps),

    findByTrigger: (triggerId) => runOfTrigger(load(), triggerId),

    reconcileInterrupted: () =>
      change((ledger) => {
        const open = ledger.runs.filter((run) => !isFinished(run));
        for (const run of open) {
          const reason = `运行中断：原状态 ${run.status}，未确认可接管的执行者；已结束旧 Run，未重放副作用`;
          end(ledger, run, { status: "failed", reason, at: Date.now() });
        }
        return open.map((run) => ({
          run,
          startedBy: ledger.triggers.find(({ id }) => id === run.triggerId)?.actor,
        }));
      }),
  };
}

/** What set off the runs that these events are about. */
function kindsOfChanged({ triggers, runs, events }: RunLedgerFile, eventsBefore: number): RunTriggerKind[] {
  const changed = new Set(events.slice(eventsBefore).map(({ runId }) => runId));
  const triggerIds = new Set(runs.filter(({ id }) => changed.has(id)).map(({ triggerId }) => triggerId));
  return triggers.filter(({ id }) => triggerIds.has(id)).map(({ kind }) => kind);
}

const isFinished = ({ status }: AgentRun) => (FINISHED_RUN_STATUSES as readonly string[]).includes(status);

/** Inputs that joined a run, and the answers that resumed it, are found through their events. */
function runOfTrigger({ runs, events }: RunLedgerFile, triggerId: string): AgentRun | undefined {
  const runId = events.find((event) => event.triggerId === triggerId)?.runId;
  return runs.find((run) => run.triggerId === triggerId) ?? runs.find(({ id }) => id === runId);
}

interface RunEnd {
  status: FinishedStatus;
  reason: string | undefined;
  at: number;
}

function end(ledger: RunLedgerFile, run: AgentRun, { status, reason, at }: RunEnd): void {
  Object.assign(run, { status, finishedAt: at }, reason && { failureReason: reason });
  delete run.waitingFor;
  note(ledger, run, status, reason ? { reason } : {});
}

function note({ events }: RunLedgerFile, run: AgentRun, type: string, details: Partial<RunEvent> = {}): void {
  const { id: runId, executorRef, runtime } = run;
  events.push({ schemaVersion: 1, id: randomUUID(), runId, type, at: Date.now(), executorRef, runtime, ...details });
}
