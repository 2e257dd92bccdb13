/** Full-text search in notes. The index lives in memory, and before each search it takes in what has changed. */
import { readFile, stat } from "node:fs/promises";
import type { DatabaseSync } from "node:sqlite";
import { openDatabase } from "@riziro/storage/databases";
import { createKeyedQueue } from "@riziro/storage/work";
import type { MemoryArchiveHit } from "@riziro/shared/messages";
import { findMarkdownFiles } from "./markdown-files";
import { createPlaceFinder, partsOf, queryTermsOf, segmentMemoryText, type QueryTerm } from "./segment-text";

/** The folders whose notes are searched, by the kind under which a hit names its own. */
export type MemoryFolders = Record<MemoryArchiveHit["kind"], string>;

export interface MemoryArchiveSearcher {
  /** Best first. */
  search(query: string, topK?: number): Promise<MemoryArchiveHit[]>;
  /** After the search under way. A later one begins anew. */
  close(): Promise<void>;
}

interface IndexedFile {
  row: number | bigint;
  kind: MemoryArchiveHit["kind"];
  path: string;
  relativePath: string;
  /** Another one once the file has changed. */
  signature: string;
  mtimeMs: number;
}

const LARGEST_BYTES = 1024 * 1024;
const MOST_HITS = 20;
const SNIPPET_LENGTH = 800;
/** What leads to the words that were found often says why. */
const SNIPPET_LEAD = 60;

export function createMemoryArchiveSearcher(folders: MemoryFolders): MemoryArchiveSearcher {
  /** Nothing reads the index while it is brought up to date. */
  const queue = createKeyedQueue();
  const files = new Map<string, IndexedFile>();
  let database: DatabaseSync | undefined;

  function open(): DatabaseSync {
    if (database) return database;
    database = openDatabase(":memory:");
    database.exec("CREATE VIRTUAL TABLE mem_fts USING fts5(path, content, tokenize = 'unicode61')");
    return database;
  }

  function forget({ path, row }: IndexedFile): void {
    files.delete(path);
    open().prepare("DELETE FROM mem_fts WHERE rowid = ?").run(row);
  }

  async function refresh(): Promise<void> {
    const insert = open().prepare("INSERT INTO mem_fts (path, content) VALUES (?, ?)");
    const gone = new Map(files);
    for (const kind of Object.keys(folders) as (keyof MemoryFolders)[]) {
      for (const { path, relativePath } of await findMarkdownFiles(folders[kind])) {
        gone.delete(path);
        const status = await stat(path).catch(() => undefined);
        if (!status || status.size > LARGEST_BYTES) continue;
        const mtimeMs = Math.floor(status.mtimeMs);
        const signature = `${mtimeMs}|${status.size}`;
        const known = files.get(path);
        if (known?.signature === signature) continue;
        const text = await readFile(path, "utf8").catch(() => undefined);
        if (text === undefined) continue;
        if (known) forget(known);
        const row = insert.run(segmentMemoryText(relativePath), segmentMemoryText(text)).lastInsertRowid;
        files.set(path, { row, kind, path, relativePath, signature, mtimeMs });
      }
    }
    gone.forEach(forget);
  }

  async function search(query: string, topK: number): Promise<MemoryArchiveHit[]> {
    await refresh();
    const most = Math.min(Math.max(Math.floor(topK) || 1, 1), MOST_HITS);
    const matching = (terms: readonly QueryTerm[], joint: "AND" | "OR") =>
      terms.length === 0
        ? []
        : open()
            .prepare(
              "SELECT rowid AS row, bm25(mem_fts) AS score FROM mem_fts WHERE mem_fts MATCH ? ORDER BY score LIMIT ?",
            )
            .all(terms.map(({ match }) => match).join(` ${joint} `), most);
    let terms = queryTermsOf(query);
    let rows = matching(terms, "AND");
    if (rows.length === 0) rows = matching((terms = partsOf(query)), "OR");
    const byRow = new Map([...files.values()].map((file) => [Number(file.row), file]));
    const hits = await Promise.all(
      rows.map(async ({ row, score }) => {
        const file = byRow.get(Number(row))!;
        // A note that was deleted a moment ago is no hit.
        const text = await readFile(file.path, "utf8").catch(() => undefined);
        return text === undefined ? [] : hitIn(file, text, query, terms, Number(score));
      }),
    );
    return hits.flat();
  }

  return {
    search: (query, topK = 5) => queue.run("search", () => search(query, topK)),
    close: () =>
      queue.run("search", () => {
        database?.close();
        database = undefined;
        files.clear();
      }),
  };
}

function hitIn(
  { kind, path, relativePath, mtimeMs }: IndexedFile,
  text: string,
  query: string,
  terms: readonly QueryTerm[],
  score: number,
): MemoryArchiveHit {
  const [placeOf, placeInPath] = [createPlaceFinder(text), createPlaceFinder(relativePath)];
  const words = terms.map(({ word }) => word);
  const [[place] = [0]] = [query, ...words].map(placeOf).filter((found) => found !== undefined);
  const startIndex = Math.max(place - SNIPPET_LEAD, 0);
  const endIndex = Math.min(startIndex + SNIPPET_LENGTH, text.length);
  return {
    kind,
    path,
    relativePath,
    mtimeMs,
    score,
    startIndex,
    endIndex,
    // A cut through an emoji would make the whole request to the model invalid.
    content: text.slice(startIndex, endIndex).toWellFormed(),
    matchedTokens: words.filter((word) => placeOf(word) ?? placeInPath(word)),
  };
}
