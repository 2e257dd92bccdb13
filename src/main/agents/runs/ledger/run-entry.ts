/** One turn's account in the ledger. A ledger that fails is logged and left alone: the turn goes on without it. */
import type { RunTrigger } from "@riziro/storage/run-ledger";
import { messageOf } from "@riziro/shared";
import type { RunInitiator } from "@riziro/shared/messages";
import type { FinishedStatus, NewRun, RunLedger } from "./run-ledger";

export interface RunEntry {
  start(): void;
  /** For a run that fails before its start. */
  begin(): void;
  attachInput(trigger: RunTrigger): void;
  approvals: { wait(requestId: string): void; resume(requestId: string): void };
  finish(status: FinishedStatus, error?: string): void;
}

/** Ledgers tell automations' turns from all others, unless `RIZIRO_RUNTIME_AUTOMATION` is "0". */
export const executorOf = ({ initiator }: { initiator?: RunInitiator }, env = process.env): string =>
  initiator === "automation" && env["RIZIRO_RUNTIME_AUTOMATION"] !== "0" ? "agent-run-executor" : "agent-orchestrator";

/**
 * `isKept` tells whether the ledger knows the run. Until an opening has succeeded, later steps are
 * dropped silently; each would otherwise be refused for an unknown run and logged.
 */
export function createRunEntry(ledger: RunLedger, run: NewRun): RunEntry {
  let isKept = false;

  function keep(step: () => unknown): void {
    if (isKept) unlessBroken(step);
  }

  function open(steps: () => void): void {
    // After a success `||=` doesn't run the steps again; after a failure the next call may try
    // once more. The comma yields true because `together` returns nothing.
    isKept ||= unlessBroken(() => (ledger.together(steps), true)) ?? false;
  }

  return {
    // Both steps run inside `together`, so "queued" and "started" share one write.
    start: () => open(() => ledger.start(ledger.begin(run).run.id)),
    begin: () => open(() => ledger.begin(run)),
    attachInput: (trigger) => keep(() => ledger.attachInput(run.id, trigger)),
    approvals: {
      wait: (id) => keep(() => ledger.wait(run.id, { type: "request", id })),
      resume(requestId) {
        // Built from run and request, the id stays the same when an answer is told twice: run "a"
        // and request "r" give "resume:a:r", and the ledger adds no second event for it.
        const trigger: RunTrigger = {
          schemaVersion: 1,
          id: `resume:${run.id}:${requestId}`,
          kind: "resume",
          actor: { type: "system" },
          source: { type: "request", id: requestId },
          createdAt: Date.now(),
        };
        keep(() => ledger.resume(run.id, trigger));
      },
    },
    finish: (status, error) => keep(() => ledger.finish(run.id, { status, error })),
  };
}

/**
 * Catches only what is thrown during the call; a promise that rejects later would slip through.
 */
export function unlessBroken<Result>(step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    console.warn("[Agent 服务] Run 日志不可用，运行继续:", messageOf(error));
    return undefined;
  }
}
