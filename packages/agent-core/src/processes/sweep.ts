import { setTimeout as wait } from "node:timers/promises";
import { endTreesNow } from "@riziro/desktop/processes";
import { letLive } from "./jobs";
import { readProcessTable, type ProcessEntry } from "./process-table";

/** A program that we started ourselves. The times tell it from another that has its id, before it or later. */
export interface Root {
  pid: number;
  startedAt: number;
  endedAt?: number;
  /** When it ended, others of its group went on. No other program can get its id as long as they do. */
  hasLeftGroup?: boolean;
  /** All that descend from it carry this, and nobody else. */
  limitMark?: string | undefined;
}

interface Family {
  /** The marks of scopes within it begin with this one. */
  mark?: string;
  roots: readonly Root[];
  /** The family runs in a terminal of the person. Nobody expects programs with a window to close together with that. */
  isPersons?: boolean;
}

/** "survived": not even force has ended them all. */
export type SweepEnd = "graceful" | "forced" | "survived";

const TIDY_UP_MS = 1_000;
const LONGEST_FORCE_MS = 4_000;

/** Who carries a mark or is a root, and whoever descends from one of those or is in a group that one of them leads. */
export function membersOf({ mark, roots }: Family, table: readonly ProcessEntry[]): number[] {
  const living = new Set(roots.filter((root) => root.endedAt === undefined).map((root) => root.pid));
  const isOrphanOfRoot = ({ parent, startedAt }: ProcessEntry) =>
    startedAt !== undefined &&
    roots.some((root) => root.pid === parent && startedAt >= root.startedAt && startedAt <= (root.endedAt ?? Infinity));
  const pids = new Set(table.map(({ pid }) => pid));
  const leftGroups = new Set(roots.filter((root) => root.hasLeftGroup && !pids.has(root.pid)).map(({ pid }) => pid));
  const limitMarks = new Set(roots.flatMap((root) => root.limitMark ?? []));
  const isMarked = (entry: ProcessEntry) =>
    (mark && entry.mark?.startsWith(mark)) || limitMarks.has(entry.limitMark ?? "") || leftGroups.has(entry.group ?? 0);
  const members = new Set(table.filter((entry) => isMarked(entry) || living.has(entry.pid) || isOrphanOfRoot(entry)));
  // A set also walks what is added on the way.
  for (const member of members) {
    for (const entry of table) {
      const isChild = entry.parent === member.pid && (entry.startedAt ?? 0) >= (member.startedAt ?? 0);
      if (isChild || entry.group === member.pid) members.add(entry);
    }
  }
  return [...members].map((member) => member.pid);
}

/**
 * What an agent has opened for the person, such as a table with "start": it has a window, and whoever started it is gone.
 * There may be unsaved work in it, so it outlasts the agent's.
 */
function openedForPerson(members: readonly ProcessEntry[], { roots, isPersons }: Family): Set<number> {
  const isStarterOf = (child: ProcessEntry) => (member: ProcessEntry) =>
    member.pid === child.parent && (member.startedAt ?? 0) <= (child.startedAt ?? 0);
  const isRoot = ({ pid }: ProcessEntry) => roots.some((root) => root.pid === pid);
  const isOfWork = (one: ProcessEntry) => isRoot(one) || members.some(isStarterOf(one));
  const opened = members.filter((one) => one.hasWindow && (isPersons || !isOfWork(one)));
  const all = new Set(opened);
  for (const one of all) for (const member of members) if (isStarterOf(member)(one)) all.add(member);
  return new Set([...all].map(({ pid }) => pid));
}

/** Ends a family: politely at first, then by force, and again until nobody is found, for the dying may start others. */
export async function sweep(family: Family, tidyUpMs = TIDY_UP_MS): Promise<SweepEnd> {
  const { mark, roots } = family;
  let isForced = false;
  const began = performance.now();
  const asked = new Set<number>();
  const ended = new Set<number>();
  let members: ProcessEntry[] = [];
  let lookedAt = 0;
  let spared: Set<number> | undefined;
  for (let pauseMs = 5; ; pauseMs = Math.min(pauseMs * 2, 100)) {
    const table = await readProcessTable().catch((error: unknown) => {
      if (process.platform !== "win32") throw error;
      console.warn("[进程守护] 无法读取进程列表，改用 taskkill:", error);
      return undefined;
    });
    if (!table) {
      endTreesNow(roots.filter(({ endedAt }) => endedAt === undefined).map(({ pid }) => pid));
      return "forced";
    }
    // Who was found through a parent stays a member when that parent has gone.
    const known = [...roots, ...members.map(({ pid }): Root => ({ pid, startedAt: lookedAt }))];
    for (const member of members) if (!table.some(isSameAs(member))) ended.add(member.pid);
    const knownNow = known.map((root) => (ended.has(root.pid) ? { ...root, endedAt: root.endedAt ?? lookedAt } : root));
    const found = membersOf({ ...(mark && { mark }), roots: knownNow }, table);
    // Later the starter of a program may be gone because it was ended here.
    spared ??= openedForPerson(
      table.filter(({ pid }) => found.includes(pid)),
      family,
    );
    const pids = found.filter((pid) => !spared!.has(pid));
    if (pids.length === 0) {
      if (mark && spared.size > 0) letLive(mark);
      return isForced ? "forced" : "graceful";
    }
    members = table.filter(({ pid }) => pids.includes(pid));
    lookedAt = Date.now();
    const elapsedMs = performance.now() - began;
    isForced = elapsedMs > tidyUpMs;
    for (const pid of pids) {
      if (isForced) signal(pid, "SIGKILL");
      else if (!asked.has(pid)) signal(pid, "SIGTERM");
      asked.add(pid);
    }
    if (elapsedMs > tidyUpMs + LONGEST_FORCE_MS) {
      console.warn(`[进程守护] 这些进程迟迟没有结束: ${pids.join(", ")}`);
      return "survived";
    }
    await wait(pauseMs);
  }
}

/** Windows soon gives the id of a program that has ended to another. */
const isSameAs = (one: ProcessEntry) => (other: ProcessEntry) =>
  one.pid === other.pid && one.startedAt === other.startedAt;

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // The process has just ended, or has become another user's.
  }
}
