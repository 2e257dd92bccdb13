import { createJsonDocument, DocumentRefusal, fileStamp, handoversOf, separated, textOfRecord } from "../files";
import {
  copyOfLedger,
  emptyRunLedger,
  FINISHED_RUN_STATUSES,
  validateRunLedger,
  type AgentRun,
  type RunLedgerFile,
} from "./ledger";

export interface RunLedgerStore {
  /**
   * Never fails for a damaged ledger: no turn may have to wait for one. It starts over then, and the damaged file is
   * set aside by the next save.
   */
  load(): RunLedgerFile;
  /**
   * On the disk when it returns, so a run that begins after its save is known after any crash. Throws for an invalid
   * ledger and when it cannot be written; then the old one stays. `sharesFlush` as for any document.
   */
  save(ledger: RunLedgerFile, options?: { sharesFlush?: boolean }): void;
  /** Another number as soon as others have had the ledger: what was loaded before is outdated. */
  handovers(): number;
}

export function createRunLedgerStore(path: string): RunLedgerStore {
  const document = createJsonDocument<RunLedgerFile>({
    path,
    parse: parseLedger,
    initial: emptyRunLedger,
    encode,
  });
  /** What was saved last: a turn changes the ledger twice for every approval. */
  let saved: { ledger: RunLedgerFile; stamp: string | undefined } | undefined;
  return {
    handovers: () => handoversOf(path),
    load: () => (saved?.stamp && saved.stamp === fileStamp(path) ? copyOfLedger(saved.ledger) : document.read().value),
    save(ledger, options) {
      validateRunLedger(ledger);
      const kept = trimRunLedger(ledger);
      document.write(kept, options);
      saved = { ledger: copyOfLedger(kept), stamp: fileStamp(path) };
    },
  };
}

/** One compact line. */
function encode({ triggers, runs, events, ...rest }: RunLedgerFile): Uint8Array[] {
  return [
    Buffer.from(`${JSON.stringify(rest).slice(0, -1)},"triggers":[`),
    ...separated(triggers.map(textOfRecord), ","),
    Buffer.from(`],"runs":${JSON.stringify(runs)},"events":[`),
    ...separated(events.map(textOfRecord), ","),
    Buffer.from("]}\n"),
  ];
}

function parseLedger(stored: unknown): RunLedgerFile {
  const { schemaVersion } = (stored ?? {}) as { schemaVersion?: unknown };
  if (Number.isInteger(schemaVersion) && (schemaVersion as number) > 1) {
    throw new DocumentRefusal(`不支持的 Run Ledger 版本：${schemaVersion as number}`);
  }
  validateRunLedger(stored);
  return stored;
}

/**
 * So many finished runs are kept, the last to finish. Runs are looked up by their trigger: a message that is sent
 * again soon after, an automation or a task from outside that asks after a restart whether it has run already.
 */
const KEPT_USER_RUNS = 50;
const KEPT_OTHER_RUNS = 150;
/** Of the waits and resumptions of finished runs, the newest: one run may have hundreds, and nobody looks them up. */
const KEPT_APPROVAL_EVENTS = 100;

/** The whole ledger is written on every change, so it must not grow with the years. */
function trimRunLedger(ledger: RunLedgerFile): RunLedgerFile {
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
