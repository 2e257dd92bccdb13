/** What a person wants to know of a process: what it is, since when it runs, and where it listens. */
import { readdir, readFile, readlink } from "node:fs/promises";
import { commandLineOf, listListeners, listWindowsProcesses, runProcess } from "@riziro/desktop/processes";

interface ProcessDetails {
  pid: number;
  command: string;
  /** With it, the id tells this process from a later one. */
  startTime: number;
  ports: number[];
}

/**
 * The two times may come from different clocks and precisions: `ps` gives whole seconds. A start
 * noted at 20.9 s and listed as 20 s differs by 900 ms and still counts as the same; a difference
 * of exactly 2000 ms does not.
 */
const SAME_START_MS = 2_000;
const LISTING = { timeoutMs: 10_000 };

export const isSameProcess = (one: Omit<ProcessDetails, "command" | "ports">, other: typeof one): boolean =>
  one.pid === other.pid && Math.abs(one.startTime - other.startTime) < SAME_START_MS;

/** Those that have ended meanwhile are left out. */
export async function describeProcesses(pids: readonly number[]): Promise<ProcessDetails[]> {
  if (pids.length === 0) return [];
  if (process.platform === "linux") return describeFromProcFolder(pids);
  if (process.platform === "win32") return describeWithWindows(new Set(pids));
  // The time is written in the words of the locale.
  const options = { ...LISTING, env: { ...process.env, LC_TIME: "C", LC_ALL: undefined } };
  const [listing, listeners] = await Promise.all([
    runProcess("/bin/ps", ["-ww", "-o", "pid=,lstart=,command=", "-p", pids.join(",")], options),
    runProcess("/usr/sbin/lsof", ["-nP", "-a", "-iTCP", "-sTCP:LISTEN", "-Fpn", "-p", pids.join(",")], LISTING),
  ]);
  return parsePsDetails(listing.stdout, listeners.stdout);
}

const sorted = (ports: number[]) => [...new Set(ports)].sort((a, b) => a - b);

/**
 * The start time is the five words after the id, and the rest of the line is the command with its
 * spacing kept. Splitting the listeners at each leading `p` leaves blocks that begin with an id;
 * the line break in the comparison keeps 501 from matching 5010. A process without a block gets no
 * ports.
 */
export function parsePsDetails(listing: string, listeners: string): ProcessDetails[] {
  const blocks = listeners.split(/^p/m);
  return [...listing.matchAll(/^ *(\d+) +((?:\S+ +){5})(.*)$/gm)].map(([, pid, started, command]) => {
    const own = blocks.find((block) => block.startsWith(`${pid}\n`)) ?? "";
    const ports = [...own.matchAll(/^n.*:(\d+)(?:\s|$)/gm)].map(([, port]) => Number(port));
    return { pid: Number(pid), command: command!, startTime: Date.parse(started!), ports: sorted(ports) };
  });
}

function describeWithWindows(pids: ReadonlySet<number>): ProcessDetails[] {
  const listeners = listListeners();
  return listWindowsProcesses()
    .filter(({ pid }) => pids.has(pid))
    .map(({ pid, startedAt }) => ({
      pid,
      command: commandLineOf(pid).replace(/\s+/g, " ").trim(),
      startTime: startedAt,
      ports: sorted(listeners.filter((listener) => listener.pid === pid).map(({ port }) => port)),
    }));
}

const MS_PER_TICK = 10;
/** Read once: the system moves it whenever the clock is set. */
let bootTime: number | undefined;

async function describeFromProcFolder(pids: readonly number[]): Promise<ProcessDetails[]> {
  const read = (name: string) => readFile(`/proc/${name}`, "utf8").catch(() => "");
  // An unreadable `stat` gives NaN, which `||=` does not keep, so the next call tries again.
  bootTime ||= Number(/^btime (\d+)/m.exec(await read("stat"))?.[1]) * 1000;
  const sockets = (await read("net/tcp")) + (await read("net/tcp6"));
  // `0A` is the listening state, and the port is hexadecimal: `0BB8` becomes 3000. The keys have
  // the form in which a handle's link names its socket.
  const portsOfSockets = new Map(
    [...sockets.matchAll(/^ *\d+: \w+:(\w+) \S+ 0A(?: +\S+){5} +(\d+)/gm)].map(([, port, inode]) => [
      `socket:[${inode}]`,
      parseInt(port!, 16),
    ]),
  );

  async function describe(pid: number): Promise<ProcessDetails | []> {
    const [stat, words] = await Promise.all([read(`${pid}/stat`), read(`${pid}/cmdline`)]);
    // The program's name stands in parentheses and may itself hold spaces or `)`, so the split
    // begins after the last one. That makes `fields[18]` the start in ticks since boot: 12345
    // ticks are 123450 ms. For a process that is gone the text is empty, and so is the state.
    const [state, ...fields] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
    if (!state || state === "Z") return [];
    const handles = await readdir(`/proc/${pid}/fd`).catch((): string[] => []);
    const opened = await Promise.all(handles.map((name) => readlink(`/proc/${pid}/fd/${name}`).catch(() => "")));
    return {
      pid,
      command: words.replaceAll("\0", " ").trim(),
      startTime: bootTime! + Number(fields[18]) * MS_PER_TICK,
      ports: sorted(opened.flatMap((target) => portsOfSockets.get(target) ?? [])),
    };
  }
  return (await Promise.all(pids.map(describe))).flat();
}
