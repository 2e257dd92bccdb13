/** Folders that are replaced whole: whoever looks finds the old one or the new one, complete. */
import { randomUUID } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { assertHere } from "./away";
import { namesIn, renamePatiently } from "./disk-names";
import { flushFolder } from "./durable-write";
import { errorCode } from "./error-code";
import { flushAll } from "./flush-all";

interface Replacement {
  /** The last step before the exchange, for who wants none of it when the old folder has changed meanwhile. */
  lastLook?(): Promise<void>;
  /** Runs in the same moment as the exchange, for what must change with it. */
  commit?(): void;
  /** The folder can be made again: after a power cut its files may be empty. */
  isCache?: boolean;
}

/** Builds the new folder beside the old one. A failure, also of one of these steps, leaves the old one in its place. */
export async function replaceFolder(
  target: string,
  fill: (folder: string) => Promise<void>,
  { lastLook, commit, isCache = false }: Replacement = {},
): Promise<void> {
  assertHere(target);
  const parent = dirname(target);
  const next = `${target}.${randomUUID()}.next`;
  const previous = `${target}.${randomUUID()}.previous`;
  let hasPrevious = false;
  let isExchanged = false;
  await mkdir(parent, { recursive: true, mode: 0o700 });
  try {
    await mkdir(next, { mode: 0o700 });
    await fill(next);
    if (!isCache) await flushAll(next);
    await lastLook?.();
    hasPrevious = renameExisting(target, previous);
    renamePatiently(next, target);
    isExchanged = true;
    commit?.();
  } catch (error) {
    if (isExchanged) renamePatiently(target, next);
    if (hasPrevious) renamePatiently(previous, target);
    await rm(next, { recursive: true, force: true });
    throw error;
  }
  await flushFolder(parent);
  if (!hasPrevious) return;
  // Under its old name it would come back when the new folder has been deleted.
  renamePatiently(previous, next);
  await removeLeftOver(next);
}

/** What is left over is out of the way already, and is removed at the next start if it cannot be now. */
async function removeLeftOver(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch((error: unknown) => {
    console.warn(`[文件] 暂时无法清理被替换的文件夹，已保留: ${path}`, error);
  });
}

/** Takes a folder away in one moment, with all that `commit` changes; when that fails, the folder is back. */
export async function removeFolder(target: string, commit?: () => void): Promise<void> {
  assertHere(target);
  const removed = `${target}.${randomUUID()}.next`;
  renamePatiently(target, removed);
  try {
    commit?.();
  } catch (error) {
    renamePatiently(removed, target);
    throw error;
  }
  await removeLeftOver(removed);
}

/** Finishes or takes back what a process left behind that was killed while it replaced a folder in `parent`. */
export async function settleReplacements(parent: string): Promise<void> {
  for (const name of await namesIn(parent)) {
    const [, original, kind] = leftOver.exec(name) ?? [];
    if (!original) continue;
    const path = join(parent, name);
    const isOnlyCopy = kind === "previous" && !(await namesIn(parent)).includes(original);
    if (isOnlyCopy) renamePatiently(path, join(parent, original));
    else await rm(path, { recursive: true, force: true });
  }
}

const leftOver = /^(.+)\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.(next|previous)$/;

/** Whoever lists `parent` passes over what is only there while a folder is replaced. */
export const isReplacementName = (name: string): boolean => leftOver.test(name);

function renameExisting(from: string, to: string): boolean {
  try {
    renamePatiently(from, to);
    return true;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}
