import { access, constants } from "node:fs/promises";
import { extname } from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { fileStamp } from "@riziro/session-store/files";
import { createKeyedQueue, createSingleFlight } from "@riziro/session-store/work";
import { documentKindOf } from "./document-types";

export type Outcome = { text: string } | { refusal: string };

export interface DocumentReaderOptions {
  /** The built `reader-program.ts`. */
  program: string;
  timeLimitMs?: number;
  memoryLimitBytes?: number;
}

export interface DocumentReader {
  /** What it throws is a sentence for the user. */
  extractText(path: string): Promise<string>;
  /** Ends what is being read. */
  close(): Promise<void>;
}

const READERS_AT_ONCE = 3;
const REMEMBERED_CHARACTERS = 20_000_000;

/**
 * Documents come from anywhere, so each is read in a process of its own, which may fail without harm to the host.
 * Every turn of a conversation sends its documents again: an outcome is kept for as long as its file stays the same.
 */
export function createDocumentReader(options: DocumentReaderOptions): DocumentReader {
  const { program, timeLimitMs = 60_000, memoryLimitBytes = 1536 * 1024 * 1024 } = options;
  const closing = new AbortController();
  const lanes = createKeyedQueue();
  const flights = createSingleFlight<Outcome>();
  /** The one that was used longest ago comes first. */
  const outcomes = new Map<string, Outcome>();
  let readings = 0;

  async function read(path: string): Promise<Outcome> {
    closing.signal.throwIfAborted();
    await access(path, constants.R_OK); // what may be mended without changing the file is not to be remembered
    if (!documentKindOf(path)) console.warn(`[文档解析] 未知格式 ${extname(path)}，尝试作为文本读取: ${path}`);
    const limits = [memoryLimitBytes, timeLimitMs * 2].map(String);
    const args = ["--disable-sigusr1", program, path, ...limits];
    const { exitCode, stdout, stderr, interruption } = await runProcess(process.execPath, args, {
      timeoutMs: timeLimitMs,
      signal: closing.signal,
    });
    closing.signal.throwIfAborted();
    if (exitCode === 0 && !interruption && stdout) return JSON.parse(stdout) as Outcome;
    console.warn(`[文档解析] 没能读完 (${interruption ?? exitCode}): ${path}`, stderr.slice(-1000));
    if (exitCode !== null && stderr && !interruption) throw new Error("文档解析程序没能运行，详情见日志");
    return { refusal: interruption === "timeout" ? "文档解析超时" : "文档过大或过于复杂，无法解析" };
  }

  function remember(key: string, outcome: Outcome): void {
    outcomes.delete(key);
    outcomes.set(key, outcome);
    let room = REMEMBERED_CHARACTERS;
    for (const [other, kept] of [...outcomes].reverse()) {
      room -= other.length + ("text" in kept ? kept.text.length : 0);
      if (room < 0) outcomes.delete(other);
    }
  }

  return {
    async extractText(path) {
      const key = `${fileStamp(path)} ${path}`;
      const inTurn = () => lanes.run(String(readings++ % READERS_AT_ONCE), () => read(path));
      const outcome = outcomes.get(key) ?? (await flights.run(key, inTurn));
      remember(key, outcome);
      if ("refusal" in outcome) throw new Error(outcome.refusal);
      return outcome.text;
    },
    close() {
      closing.abort(new Error("文档解析已停止"));
      return lanes.settled();
    },
  };
}
