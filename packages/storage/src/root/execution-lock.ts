/**
 * One process at a time executes agent sessions of a root. The lock is the folder `.core-execution-lock` with a file
 * `owner` that holds the number of its process. What a dead process left behind is taken over, and so is the lock in a
 * copy of a root that was in use.
 */
import { randomUUID } from "node:crypto";
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { pauseSync } from "@riziro/desktop/files";
import { ensureFolder, errorCode, renamePatiently } from "../files";

import { isProcessAlive, lastBootTime, ownStartTime, startTimeOf } from "../process-life";

const ATTEMPTS = 3;
/** Who creates the lock writes its number at once. One that is still without it after this time was cut off. */
const WRITING_MS = 2000;
/** Start times of processes and times of files are not known more exactly. */
const CLOCK_SLACK_MS = 1000;

/** Takes the lock or throws. The returned operation gives it back; calling it again does nothing. */
export function acquireCoreExecutionLock(root: string): () => void {
  ensureFolder(root);
  const lock = join(realpathSync(root), ".core-execution-lock");
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    waitForNumber(lock);
    if (createFolder(lock) || isLeftWithoutOwner(lock)) {
      if (claim(lock)) return releaseOnce(lock);
      continue;
    }
    const owner = readHolder(lock, "owner");
    if (owner && (!isAbandoned(owner) || holdsOpen(owner, lock))) throw new Error("同一配置根已有 Core 执行进程");
    if (owner) removeAbandonedLock(lock);
    else if (existsSync(lock)) {
      throw new Error("Core 存储锁正在初始化或损坏，请确认没有 Core 进程后清理 .core-execution-lock");
    }
  }
  throw new Error("Core 存储锁竞争，请重试");
}

/** The process that has the lock, unless it is this one or nobody. */
export function otherOwnerOf(root: string): number | undefined {
  const owner = readHolder(join(realpathSync(root), ".core-execution-lock"), "owner");
  return owner && owner.pid !== process.pid && !isAbandoned(owner) ? owner.pid : undefined;
}

function createFolder(lock: string): boolean {
  try {
    mkdirSync(lock, { mode: 0o700 });
    return true;
  } catch (error) {
    if (errorCode(error) === "EEXIST") return false;
    throw error;
  }
}

/** Whoever creates the owner file has the lock. False when somebody else was quicker. */
function claim(lock: string): boolean {
  try {
    writeNumber(join(lock, "owner"));
    return true;
  } catch (error) {
    if (errorCode(error) === "EEXIST") return false;
    rmSync(join(lock, "owner"), { force: true });
    rmdirSync(lock);
    throw error;
  }
}

/** Beside the lock, since other programs know what lies in that: which file its owner has written. */
const identityPathOf = (lock: string) => `${lock}.json`;

function identityOf(pid: number, lock: string): string {
  const { dev, ino } = statSync(join(lock, "owner"), { bigint: true });
  return JSON.stringify({ pid, file: `${dev}:${ino}` });
}

/** Then the same number stands in another file. Without an identity it is another program's lock. */
function isCopied(pid: number, lock: string): boolean {
  try {
    const written = readFileSync(identityPathOf(lock), "utf8");
    return (JSON.parse(written) as { pid?: unknown }).pid === pid && written !== identityOf(pid, lock);
  } catch {
    return false;
  }
}

function releaseOnce(lock: string): () => void {
  let isReleased = false;
  writeFileSync(identityPathOf(lock), identityOf(process.pid, lock), { mode: 0o600 });
  const held = process.platform === "linux" ? openSync(join(lock, "owner"), "r") : undefined;
  return () => {
    if (isReleased) return;
    isReleased = true;
    if (held !== undefined) closeSync(held);
    if (readFileSync(join(lock, "owner"), "utf8") !== String(process.pid)) return;
    rmSync(identityPathOf(lock), { force: true });
    removeWhole(lock);
  };
}

/**
 * Only one process may remove an abandoned lock, and it may die doing so. The right belongs to who creates the marker
 * `recovering`; when that process is dead, to who creates `recovering-2`, and so on. Markers of the dead go with the
 * whole folder only, so two processes never hold the right for the same folder.
 */
function removeAbandonedLock(lock: string): void {
  const marker = createMarker(lock);
  if (!marker) return;
  // Between the first look and the marker another process may have put a new lock in this place.
  const owner = readHolder(lock, "owner");
  const isStillAbandoned = owner !== undefined && isAbandoned(owner);
  if (isStillAbandoned && removeWhole(lock)) return;
  rmSync(marker, { force: true });
  if (owner && !isStillAbandoned) throw new Error("Core 存储所有权已改变");
}

function createMarker(lock: string): string | undefined {
  for (let generation = 1; ; generation++) {
    const name = generation === 1 ? "recovering" : `recovering-${generation}`;
    try {
      writeNumber(join(lock, name));
      return join(lock, name);
    } catch (error) {
      if (errorCode(error) !== "EEXIST") return undefined;
    }
    const holder = readHolder(lock, name);
    if (!holder || !isAbandoned(holder)) return undefined;
  }
}

/** In one step and with everything in it, so that nobody ever meets half a lock. False when that was not possible. */
function removeWhole(lock: string): boolean {
  const removed = `${lock}.${randomUUID()}`;
  try {
    renamePatiently(lock, removed);
  } catch {
    return false;
  }
  rmSync(removed, { recursive: true, force: true });
  return true;
}

function writeNumber(file: string): void {
  writeFileSync(file, String(process.pid), { flag: "wx", mode: 0o600 });
}

interface Holder {
  /** Undefined when the file holds no process number. */
  pid: number | undefined;
  writtenAt: number;
}

function readHolder(lock: string, name: string): Holder | undefined {
  try {
    const file = join(lock, name);
    const pid = Number(readFileSync(file, "utf8"));
    const writtenAt = statSync(file).mtimeMs;
    if (name === "owner" && !isRecent(writtenAt) && isCopied(pid, lock)) return { pid: undefined, writtenAt: 0 };
    return { pid: Number.isSafeInteger(pid) && pid >= 1 ? pid : undefined, writtenAt };
  } catch {
    return undefined;
  }
}

/** Process numbers are given again: a process that began after the file was written did not write it. */
function isAbandoned({ pid, writtenAt }: Holder): boolean {
  if (writtenAt < lastBootTime()) return true;
  if (pid === undefined) return !isRecent(writtenAt);
  if (pid === process.pid) return writtenAt < ownStartTime();
  return !isProcessAlive(pid) || (startTimeOf(pid) ?? 0) > writtenAt + CLOCK_SLACK_MS;
}

/**
 * Times say nothing about a living process when the clock was set meanwhile, as it is soon after a start or when a virtual
 * machine wakes up. So where others can see it, the owner keeps its file open.
 */
function holdsOpen({ pid }: Holder, lock: string): boolean {
  const files = `/proc/${pid}/fd`;
  try {
    return readdirSync(files).some((name) => linkTarget(join(files, name)) === join(lock, "owner"));
  } catch {
    return false; // gone, somebody else's, or another system
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined; // closed meanwhile
  }
}

function isLeftWithoutOwner(lock: string): boolean {
  const folder = statSync(lock, { throwIfNoEntry: false });
  return folder !== undefined && !isRecent(folder.mtimeMs) && !existsSync(join(lock, "owner"));
}

/** Returns when the lock names its owner, is gone, or has had its time to name one. */
function waitForNumber(lock: string): void {
  for (;;) {
    const owner = readHolder(lock, "owner");
    const since = owner?.writtenAt ?? statSync(lock, { throwIfNoEntry: false })?.mtimeMs;
    if (owner?.pid !== undefined || since === undefined || !isRecent(since)) return;
    pauseSync(20);
  }
}

const isRecent = (time: number) => Math.abs(Date.now() - time) < WRITING_MS;
