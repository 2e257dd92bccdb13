/**
 * What runs under a watcher, on disk: for the start after one at which host and watcher were both killed. A record
 * speaks of processes that may be gone and of ids that others have by now, so only what is proven to be ours is ended.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { renamePatiently } from "@riziro/desktop/files";
import { describeProcesses, isSameProcess } from "./process-details";
import { MARK_VARIABLE } from "./process-table";
import { sweep, type Root } from "./sweep";

interface RunningRecord {
  mark: string;
  watcher: { pid: number; startTime: number };
  roots: Root[];
}

export function noteRunning(file: string, mark: string, roots: Root[]): void {
  if (roots.length === 0) return rmSync(file, { force: true });
  const watcher = { pid: process.pid, startTime: performance.timeOrigin };
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(`${file}.tmp`, JSON.stringify({ mark, watcher, roots } satisfies RunningRecord));
  renamePatiently(`${file}.tmp`, file);
}

/** Ends what earlier hosts have left, as their watchers would have. */
export async function endLeftRunning(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const file = path.join(folder, name);
    try {
      if (await isOver(JSON.parse(await readFile(file, "utf8")) as RunningRecord)) await rm(file, { force: true });
    } catch (error) {
      console.warn(`[进程守护] 无法处理上次留下的进程记录 (${name}):`, error);
      if (error instanceof SyntaxError) await rm(file, { force: true });
    }
  }
}

async function isOver({ mark, watcher, roots }: RunningRecord): Promise<boolean> {
  const living = await describeProcesses([watcher.pid, ...roots.map(({ pid }) => pid)]);
  const lives = (pid: number, startTime: number) => living.some((one) => isSameProcess(one, { pid, startTime }));
  // The watcher is at it just now, or this folder is a copy of one that is in use.
  if (lives(watcher.pid, watcher.startTime)) return false;
  // An agent of the former host has started this one.
  if (process.env[MARK_VARIABLE]?.startsWith(mark)) return true;
  // A group of that id can be another's by now.
  const known = roots.map((root) =>
    lives(root.pid, root.startedAt) ? root : { endedAt: root.startedAt, ...root, hasLeftGroup: false },
  );
  const end = await sweep({ mark, roots: known });
  return end !== "survived";
}
