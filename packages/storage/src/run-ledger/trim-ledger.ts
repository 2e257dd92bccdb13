import { FINISHED_RUN_STATUSES, type AgentRun, type RunLedgerFile } from "./ledger";

/**
 * So many finished runs are kept, the last to finish. Runs are looked up by their trigger: a message that is sent
 * again soon after, an automation or a task from outside that asks after a restart whether it has run already.
 */
const KEPT_USER_RUNS = 50;
const KEPT_OTHER_RUNS = 150;
/** Of the waits and resumptions of finished runs, the newest: one run may have hundreds, and nobody looks them up. */
const KEPT_APPROVAL_EVENTS = 100;

/** The whole ledger is written on every change, so it must not grow with the years. */
export function trimRunLedger(ledger: RunLedgerFile): RunLedgerFile {
  const kindOf = new Map(ledger.triggers.map(({ id, kind }) => [id, kind]));
  const isFromUser = ({ triggerId }: AgentRun) => kindOf.get(triggerId) === "user_message";
  const finished = ledger.runs.filter(isFinished).sort((a, b) => endOf(b) - endOf(a));
  const dropped = new Set([
    ...finished.filter(isFromUser).slice(KEPT_USER_RUNS),
    ...finished.filter((run) => !isFromUser(run)).slice(KEPT_OTHER_RUNS),
  ]);
  const finishedIds = new Set(finished.map(({ id }) => id));
  const oldApprovals = new Set(
    ledger.events
      .filter(({ type, runId }) => (type === "waiting" || type === "resumed") && finishedIds.has(runId))
      .slice(0, -KEPT_APPROVAL_EVENTS),
  );
  if (dropped.size === 0 && oldApprovals.size === 0) return ledger;

  const runs = ledger.runs.filter((run) => !dropped.has(run));
  const runIds = new Set(runs.map(({ id }) => id));
  const events = ledger.events.filter((event) => runIds.has(event.runId) && !oldApprovals.has(event));
  const triggerIds = new Set([...runs, ...events].map(({ triggerId }) => triggerId));
  return { ...ledger, triggers: ledger.triggers.filter(({ id }) => triggerIds.has(id)), runs, events };
}

function isFinished({ status }: AgentRun): boolean {
  return (FINISHED_RUN_STATUSES as readonly string[]).includes(status);
}

const endOf = ({ finishedAt, createdAt }: AgentRun) => finishedAt ?? createdAt;
