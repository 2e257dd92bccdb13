/**
 * What people have written and not handed over yet: a power cut, a full disk or a closing window must not take it. Each
 * draft is a file of its own, so that a pause in typing costs no more than what was typed, and nobody waits for the disk.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { atomicWriteFile, atomicWriteFileSync, errorCode, setAside, tellDamage } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import { diskReason, isRecord, parseJson } from "@riziro/shared";
import type { DraftChange, DraftKind } from "@riziro/shared/messages";

/** What is asked first is done first. */
export interface DraftStore {
  readAll(kind: DraftKind): Promise<DraftChange[]>;
  /** Null when there is none. */
  read(kind: DraftKind, key: string): Promise<unknown>;
  /**
   * Fails when the disk refuses one of them. With `mayBeElsewhere` somebody may be storing in this moment, in another place,
   * what a change takes away: it goes when that is done.
   */
  write(kind: DraftKind, changes: readonly DraftChange[], options?: { mayBeElsewhere?: boolean }): Promise<void>;
  /** As write, for a page that is closing. */
  writeAtOnce(kind: DraftKind, changes: readonly DraftChange[]): void;
  /** Whether what an earlier version has kept elsewhere is still to be taken over. */
  wantsEarlier(kind: DraftKind): boolean;
  /** Once, and nothing that has been written here since. */
  takeEarlier(kind: DraftKind, drafts: readonly DraftChange[]): Promise<void>;
}

const FILE_ENDING = ".json";
/** A page that empties a draft asks for what becomes of the text in the same moment. */
const LEAVING_MS = 100;

export function createDraftStore(root: string): DraftStore {
  const queue = createKeyedQueue();
  /** The last change of each file: an older one that is still under way gives up. */
  const newest = new Map<string, DraftChange>();
  const underWay = new Set<Promise<void>>();

  const recovered = new Set<DraftKind>();
  function folderOf(kind: DraftKind): string {
    const folder = join(root, kind);
    if (!recovered.has(kind)) recoverDrafts(folder);
    recovered.add(kind);
    return folder;
  }
  const pathOf = (kind: DraftKind, key: string) => join(folderOf(kind), fileNameOf(key));
  const markOf = (kind: DraftKind) => join(root, kind, "earlier-drafts-taken");
  const wantsEarlier = (kind: DraftKind) => !existsSync(markOf(kind));

  async function write(path: string, change: DraftChange, mayBeElsewhere: boolean): Promise<void> {
    const isOutdated = () => newest.get(path) !== change;
    try {
      if (mayBeElsewhere && change[1] === null) {
        await pause(LEAVING_MS);
        await Promise.allSettled(underWay);
      }
      if (isOutdated()) return;
      // At once: a closing page may write its last words in the next moment.
      if (change[1] === null) rmSync(path, { force: true });
      else {
        const writing = atomicWriteFile(path, JSON.stringify(change), 0o600, () => {
          // A newer text that still waits for this one is no reason: they could go on coming faster than the disk writes.
          if (!newest.get(path)?.[1]) throw new Error("it was sent, or a newer draft has been written");
        });
        underWay.add(writing);
        await writing.finally(() => underWay.delete(writing));
      }
    } catch (error) {
      if (!isOutdated()) throw error;
    } finally {
      if (!isOutdated()) newest.delete(path);
    }
  }

  function begin(path: string, change: DraftChange, mayBeElsewhere: boolean): Promise<void> {
    if (change[1] === null && newest.has(path)) dropUnfinished(path);
    newest.set(path, change);
    return queue.run(path, () => write(path, change, mayBeElsewhere));
  }

  return {
    async readAll(kind) {
      const folder = folderOf(kind);
      const paths = namesIn(folder)
        .filter((name) => name.endsWith(FILE_ENDING))
        .map((name) => join(folder, name));
      const drafts = await Promise.all(
        paths.map((path) => queue.run(path, () => readDraft(path).catch(passOver(path)))),
      );
      return drafts.filter((draft) => draft !== undefined);
    },
    read(kind, key) {
      const path = pathOf(kind, key);
      return queue.run(path, async () => (await readDraft(path))?.[1] ?? null);
    },
    async write(kind, changes, { mayBeElsewhere = false } = {}) {
      await Promise.all(changes.map((change) => begin(pathOf(kind, change[0]), change, mayBeElsewhere)));
    },
    writeAtOnce(kind, changes) {
      for (const change of changes) {
        const path = pathOf(kind, change[0]);
        const isOvertaking = newest.delete(path);
        if (change[1] === null) rmSync(path, { force: true });
        else atomicWriteFileSync(path, JSON.stringify(change));
        if (isOvertaking) dropUnfinished(path);
      }
    },
    wantsEarlier,
    async takeEarlier(kind, drafts) {
      if (!wantsEarlier(kind)) return;
      await Promise.all(
        drafts.map(([key, value]) => {
          const path = pathOf(kind, key);
          return queue.run(path, async () => {
            if (!(await readDraft(path))) await atomicWriteFile(path, JSON.stringify([key, value]));
          });
        }),
      );
      await atomicWriteFile(markOf(kind), "");
    },
  };
}

/** Keys are ids and paths, also such as no file could be named after. */
const fileNameOf = (key: string) => createHash("sha256").update(key).digest("hex").slice(0, 32) + FILE_ENDING;

/** What was sent, deleted or replaced while it was still being written must not come back after a sudden end. */
function dropUnfinished(path: string): void {
  const folder = dirname(path);
  try {
    for (const name of namesIn(folder)) {
      if (name.startsWith(`${basename(path)}.`) && name.endsWith(".tmp")) rmSync(join(folder, name), { force: true });
    }
  } catch (error) {
    // The draft itself is written all the same.
    console.warn("[草稿] 暂时无法清理没有写完的一份:", diskReason(error));
  }
}

/** What has happened in the folder so much later was done by another start. */
const SLOWEST_WRITING_MS = 60_000;

/**
 * On a slow disk a sudden end can overtake the last step of writing. What was written by then is whole, or is none. Versions
 * that did not look for it have left some that were sent long ago.
 */
function recoverDrafts(folder: string): void {
  const lastChange = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  for (const name of namesIn(folder)) {
    if (!name.endsWith(".tmp")) continue;
    const unfinished = join(folder, name);
    try {
      const text = readFileSync(unfinished, "utf8");
      const draft = parseJson(text);
      const key: unknown = Array.isArray(draft) && draft[0];
      const path = join(folder, name.slice(0, name.indexOf(FILE_ENDING)) + FILE_ENDING);
      const writtenAt = statSync(unfinished).mtimeMs;
      const isLast = lastChange - writtenAt < SLOWEST_WRITING_MS;
      const isNewest = isLast && (!existsSync(path) || statSync(path).mtimeMs < writtenAt);
      const isWhole = typeof key === "string" && path === join(folder, fileNameOf(key));
      if (isWhole && isNewest && !takesMessageOut(path, draft)) atomicWriteFileSync(path, text);
      rmSync(unfinished);
    } catch (error) {
      console.warn("[草稿] 没能接上没有写完的一份:", diskReason(error));
    }
  }
}

/**
 * Whether a message leaves those that wait with this. Who takes one back gets it only after the last step of writing, and
 * one that was sent is known when it comes again.
 */
function takesMessageOut(path: string, draft: unknown): boolean {
  const waiting = existsSync(path) ? waitingIn(parseJson(readFileSync(path, "utf8"))) : [];
  const left = new Set(waitingIn(draft));
  return waiting.some((id) => !left.has(id));
}

function waitingIn(draft: unknown): unknown[] {
  const queue: unknown = Array.isArray(draft) && draft[1];
  return isRecord(queue) && Array.isArray(queue.messages) ? queue.messages.filter(isRecord).map(({ id }) => id) : [];
}

/** A draft that the disk does not give takes no other with it, and may be read another time. */
const passOver = (path: string) => (error: unknown) => {
  tellDamage({ path, loss: `暂时无法读取（${diskReason(error)}），少了一段没有发送或保存的文字` });
  return undefined;
};

async function readDraft(path: string): Promise<DraftChange | undefined> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  const draft = parseJson(text);
  if (Array.isArray(draft) && typeof draft[0] === "string" && draft.length === 2) return draft as [string, unknown];
  tellDamage({ path: setAside(path), loss: "无法读取，少了一段没有发送或保存的文字" });
  return undefined;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}
