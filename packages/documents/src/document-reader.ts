import { access, constants, stat } from "node:fs/promises";
import { basename, extname, resolve } from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { fileStamp } from "@riziro/storage/files";
import { createKeyedQueue, createSingleFlight } from "@riziro/storage/work";
import type { DeckAudit, DeckVisualPlan } from "@riziro/shared/decks";
import { documentKindOf } from "./document-types";

/** Asks for the text of a file; with `audit` for the report on its slides, and with `preview` for a picture of it, as JSON. */
export interface Reading {
  path: string;
  audit?: { plan?: DeckVisualPlan };
  preview?: { title: string };
}

/** A document as a page can show it, once it has cleaned the HTML. */
export interface DocumentPreview {
  html: string;
  /** The document in words, for workbooks and decks. */
  text: string;
  /** Why only the words are shown. */
  failure?: string;
}

export type Outcome = { text: string } | { refusal: string };

interface DocumentReaderOptions {
  /** The built `reader-program.ts`. */
  program: string;
  timeLimitMs?: number;
  memoryLimitBytes?: number;
}

export interface DocumentReader {
  /** What it throws is a sentence for the user. */
  extractText(path: string): Promise<string>;
  /** What it throws is a sentence for the user. */
  preview(path: string, title?: string): Promise<DocumentPreview>;
  /** Whether a finished deck shows what was planned. What it throws is a sentence too. */
  auditPptxFile(filePath: string, visualPlan?: DeckVisualPlan): Promise<DeckAudit>;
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

  async function read(reading: Reading): Promise<Outcome> {
    const { path } = reading;
    closing.signal.throwIfAborted();
    await access(path, constants.R_OK); // what may be mended without changing the file is not to be remembered
    if (!reading.preview && !documentKindOf(path))
      console.warn(`[文档解析] 未知格式 ${extname(path)}，尝试作为文本读取: ${path}`);
    const limits = [memoryLimitBytes, timeLimitMs * 2].map(String);
    const args = ["--disable-sigusr1", program, ...limits];
    const { exitCode, stdout, stderr, interruption } = await runProcess(process.execPath, args, {
      input: JSON.stringify(reading),
      timeoutMs: timeLimitMs,
      signal: closing.signal,
    });
    closing.signal.throwIfAborted();
    if (exitCode === 0 && !interruption && stdout) return JSON.parse(stdout) as Outcome;
    console.warn(`[文档解析] 没能读完 (${interruption ?? exitCode}): ${path}`, stderr.slice(-1000));
    if (exitCode !== null && stderr && !interruption) throw new Error("文档解析程序没能运行，详情见日志");
    return { refusal: interruption === "timeout" ? "文档解析超时" : "文档过大或过于复杂，无法解析" };
  }

  const readInTurn = (reading: Reading) => lanes.run(String(readings++ % READERS_AT_ONCE), () => read(reading));

  function remember(key: string, outcome: Outcome): void {
    outcomes.delete(key);
    outcomes.set(key, outcome);
    let room = REMEMBERED_CHARACTERS;
    for (const [other, kept] of [...outcomes].reverse()) {
      room -= other.length + ("text" in kept ? kept.text.length : 0);
      if (room < 0) outcomes.delete(other);
    }
  }

  async function readOnce(reading: Reading): Promise<string> {
    const key = `${fileStamp(reading.path)} ${JSON.stringify(reading)}`;
    const outcome = outcomes.get(key) ?? (await flights.run(key, () => readInTurn(reading)));
    remember(key, outcome);
    return textOrRefusal(outcome);
  }

  return {
    extractText: (path) => readOnce({ path }),
    preview: async (path, title = basename(path)) =>
      JSON.parse(await readOnce({ path, preview: { title } })) as DocumentPreview,
    async auditPptxFile(filePath, plan) {
      const path = resolve(filePath);
      if (extname(path).toLowerCase() !== ".pptx") throw new Error("仅支持审计 .pptx 文件");
      if (!(await stat(path).catch(() => undefined))?.isFile()) throw new Error(`PPT 文件不存在: ${path}`);
      return JSON.parse(textOrRefusal(await readInTurn({ path, audit: { plan } }))) as DeckAudit;
    },
    close() {
      closing.abort(new Error("文档解析已停止"));
      return lanes.settled();
    },
  };
}

function textOrRefusal(outcome: Outcome): string {
  if ("refusal" in outcome) throw new Error(outcome.refusal);
  return outcome.text;
}
