/** The processes of this machine, as far as is needed to tell whose they are. */
import { readdirSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { listWindowsProcesses, programsWithWindows, runProcess } from "@riziro/desktop/processes";
import { shareNextRun } from "../throttle";
import { marksOfMembers } from "./jobs";

/** Every process inherits it, so it still tells where one came from that has left its group and lost its parent. */
export const MARK_VARIABLE = "RIZIRO_PROCESS_MARK";

export interface ProcessEntry {
  pid: number;
  parent: number;
  /** Windows has no groups. */
  group?: number;
  mark?: string | undefined;
  /** Only on Linux: its limit on resident memory, which may be a mark too. */
  limitMark?: string | undefined;
  /** Only on Windows, where `parent` stays what it was when that process is gone and its id is given to another. */
  startedAt?: number;
  /** Only on Windows: the person sees it on their screen. */
  hasWindow?: boolean;
}

const MARK = new RegExp(`(?:^|[\\0 ])${MARK_VARIABLE}=([^\\0 ]+)`);
const STATES_AT_ONCE = 100;
const MOST_LATER_LOOKS = 20;
const LISTING = { timeoutMs: 10_000 };

/** A stop may end hundreds of tasks at once, and each of them asks again and again. */
export const readProcessTable = shareNextRun(readFromSystem);

async function readFromSystem(): Promise<ProcessEntry[]> {
  if (process.platform === "linux") return readProcFolder();
  if (process.platform === "win32") {
    const marks = marksOfMembers();
    const shown = programsWithWindows();
    return listWindowsProcesses().map((entry) => ({
      ...entry,
      mark: marks.get(entry.pid),
      hasWindow: shown.has(entry.pid),
    }));
  }
  return parsePsListing(
    (await runProcess("/bin/ps", ["-axEww", "-o", "pid=,ppid=,pgid=,stat=,command="], LISTING)).stdout,
  );
}

/** By id and time of start. An environment is costly to read, and most processes are the same as last time. */
let knownMarks = new Map<string, string | undefined>();

async function readProcFolder(): Promise<ProcessEntry[]> {
  const living: (ProcessEntry & { identity: string })[] = [];
  const seen = new Set<string>();
  const unseen = () => readdirSync("/proc").filter((name) => /^\d+$/.test(name) && !seen.has(name));

  /** False for one that has ended. */
  function take(pid: string): boolean {
    seen.add(pid);
    const [state, parent, group, ...others] = readState(pid);
    if (!state || state === "Z") return false;
    const [identity, limitMark] = [`${pid}@${others[16]}`, others[19]];
    const isOfKernel = group === "0";
    if (!isOfKernel)
      living.push({ pid: Number(pid), parent: Number(parent), group: Number(group), limitMark, identity });
    return true;
  }

  for (const [index, pid] of unseen().entries()) {
    if (index % STATES_AT_ONCE === 0) await nextTurn();
    take(pid);
  }

  const marks = new Map<string, string | undefined>();
  await Promise.all(
    living.map(async ({ pid, identity }) => {
      if (knownMarks.has(identity)) return marks.set(identity, knownMarks.get(identity));
      // Another user's cannot be read. An empty one may be that of a program which is just starting.
      const environment = await readFile(`/proc/${pid}/environ`, "latin1").catch(() => undefined);
      if (environment !== "") marks.set(identity, MARK.exec(environment ?? "")?.[1]);
    }),
  );
  knownMarks = marks;
  // Who has ended before we looked may have left a child, as every daemon does when it starts.
  for (let look = 0; look < MOST_LATER_LOOKS; look++) if (unseen().map(take).every(Boolean)) break;
  return living.map(({ identity, ...entry }) => ({ ...entry, mark: marks.get(identity) }));
}

/** The fields behind the name. They come from memory in microseconds; the thread pool would take ten times as long. */
function readState(pid: string): string[] {
  try {
    // In any other encoding Node.js takes two large buffers for each file that does not tell its size.
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    return stat.slice(stat.lastIndexOf(")") + 2).split(" ");
  } catch {
    return []; // It has ended meanwhile.
  }
}

/** Lines of id, parent, group, state, and the command followed by its environment. */
export function parsePsListing(text: string): ProcessEntry[] {
  return [...text.matchAll(/^ *(\d+) +(\d+) +(\d+) +[^Z\s]\S* +(.*)$/gm)].map(([, pid, parent, group, command]) => ({
    pid: Number(pid),
    parent: Number(parent),
    group: Number(group),
    mark: MARK.exec(command!)?.[1],
  }));
}
