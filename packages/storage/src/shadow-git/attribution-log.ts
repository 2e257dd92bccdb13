/** The records of a workspace's turns and forks, a line each. */
import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import { atomicWriteFileSync } from "../files";
import type { ShadowPaths } from "./layout";
import type { ShadowForkRecord, TurnAttribution } from "./records";

const LOG_LIMITS = { maxBytes: 32 * 1024 ** 2, keepPerSession: 500 };

export function openAttributionLog({ attributionsPath, forksPath, runningTurnsDir }: ShadowPaths, limits = LOG_LIMITS) {
  const turns = openRecords<TurnAttribution>(attributionsPath, isAttribution);
  const forks = openRecords<ShadowForkRecord>(forksPath, () => true);
  const attributionsOf = (sessionId: string) => turns.all().filter((record) => record.sessionId === sessionId);
  const runningPathOf = (sessionId: string) => join(runningTurnsDir, encodeURIComponent(sessionId));
  const runningTurns = () =>
    (existsSync(runningTurnsDir) ? readdirSync(runningTurnsDir) : [])
      .filter((name) => !name.endsWith(".tmp"))
      .flatMap((name) => parseLines<TurnAttribution>(readFileSync(join(runningTurnsDir, name), "utf8"), isAttribution));

  function appendAttribution(record: TurnAttribution): void {
    const { sessionId } = record;
    const isFirst = attributionsOf(sessionId).length === 0;
    const forkOf = isFirst && forks.all().findLast(({ newSessionId }) => newSessionId === sessionId);
    turns.append({ ...record, ...(forkOf && { forkOf }) });
    rmSync(runningPathOf(sessionId), { force: true });
    if (turns.bytes() > limits.maxBytes) turns.replace(compacted(turns.all(), limits));
  }

  return {
    attributionsOf,
    allAttributions: turns.all,
    /** With what the turns that still run have done so far. */
    allUntilNow: () => [...turns.all(), ...runningTurns()],
    appendAttribution,
    /** The records of the session's turns, with what a turn that still runs has done so far. */
    attributionsUntilNow(sessionId: string): TurnAttribution[] {
      const path = runningPathOf(sessionId);
      const running = existsSync(path) ? parseLines<TurnAttribution>(readFileSync(path, "utf8"), isAttribution) : [];
      return [...attributionsOf(sessionId), ...running];
    },
    appendFork: forks.append,
    /** What a running turn has done so far: also one that the host does not survive can be taken back. */
    keepRunningTurn: (record: TurnAttribution) =>
      atomicWriteFileSync(runningPathOf(record.sessionId), JSON.stringify(record)),
    /** Only while no turn runs. Answers with those that it has put into the log. */
    adoptCutTurns(): TurnAttribution[] {
      const isLogged = ({ sessionId, turnId, startedAt }: TurnAttribution) =>
        attributionsOf(sessionId).some((other) => other.turnId === turnId && other.startedAt === startedAt);
      const cut = runningTurns().filter((record) => !isLogged(record));
      cut.forEach(appendAttribution);
      rmSync(runningTurnsDir, { recursive: true, force: true });
      return cut;
    },
  };
}

/** The newest of each session, and of those the newest that fit into half the room. One always stays. */
function compacted(records: readonly TurnAttribution[], { maxBytes, keepPerSession }: typeof LOG_LIMITS) {
  const counts = new Map<string, number>();
  const kept: TurnAttribution[] = [];
  let bytes = 0;
  for (const record of records.toReversed()) {
    counts.set(record.sessionId, (counts.get(record.sessionId) ?? 0) + 1);
    if (counts.get(record.sessionId)! > keepPerSession) continue;
    bytes += Buffer.byteLength(lineOf(record));
    if (kept.length > 0 && bytes > maxBytes / 2) break;
    kept.push(record);
  }
  return kept.reverse();
}

type Check = (record: Record<string, unknown>) => boolean;

/** Read when first asked for, and held from then on: nobody else writes here. */
function openRecords<Item>(path: string, isItem: Check) {
  let held: { items: Item[]; bytes: number; isTorn: boolean } | undefined;
  function read() {
    if (held) return held;
    const text = existsSync(path) ? readFileSync(path, "utf8") : "";
    const isTorn = text !== "" && !text.endsWith("\n");
    return (held = { items: parseLines<Item>(text, isItem), bytes: Buffer.byteLength(text), isTorn });
  }
  return {
    all: (): readonly Item[] => read().items,
    bytes: () => read().bytes,
    append(item: Item): void {
      const log = read();
      const line = (log.isTorn ? "\n" : "") + lineOf(item);
      log.isTorn = true;
      appendFileSync(path, line, { mode: 0o600, flush: true });
      log.isTorn = false;
      log.bytes += Buffer.byteLength(line);
      log.items.push(item);
    },
    replace(items: readonly Item[]): void {
      atomicWriteFileSync(path, items.map(lineOf).join(""));
      held = undefined;
    },
  };
}

const lineOf = (record: unknown) => `${JSON.stringify(record)}\n`;

function parseLines<Item>(text: string, isItem: Check): Item[] {
  return text.split("\n").flatMap((line) => {
    try {
      const record: unknown = JSON.parse(line);
      return isRecord(record) && record["schemaVersion"] === 1 && isItem(record) ? [record as Item] : [];
    } catch {
      return [];
    }
  });
}

const isAttribution: Check = (record) =>
  ["roots", "changes", "unchangedEvidence"].every((field) => Array.isArray(record[field]));
