import { createJsonDocument, DocumentRefusal, fileStamp, separated, textOfRecord } from "../files";
import { emptyRunLedger, validateRunLedger, type RunLedgerFile } from "./ledger";
import { trimRunLedger } from "./trim-ledger";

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
    load: () => (saved?.stamp && saved.stamp === fileStamp(path) ? copyOf(saved.ledger) : document.read().value),
    save(ledger, options) {
      validateRunLedger(ledger);
      const kept = trimRunLedger(ledger);
      document.write(kept, options);
      saved = { ledger: copyOf(kept), stamp: fileStamp(path) };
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

/** Triggers and events never change once they are written. */
function copyOf(ledger: RunLedgerFile): RunLedgerFile {
  const { triggers, runs, events } = ledger;
  return { ...ledger, triggers: [...triggers], runs: runs.map((run) => ({ ...run })), events: [...events] };
}

function parseLedger(stored: unknown): RunLedgerFile {
  const { schemaVersion } = (stored ?? {}) as { schemaVersion?: unknown };
  if (Number.isInteger(schemaVersion) && (schemaVersion as number) > 1) {
    throw new DocumentRefusal(`不支持的 Run Ledger 版本：${schemaVersion as number}`);
  }
  validateRunLedger(stored);
  return stored;
}
