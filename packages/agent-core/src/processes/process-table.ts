/** The processes of this machine, as far as is needed to tell whose they are. */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { runProcess } from "@riziro/desktop/processes";

/** Every process inherits it, so it still tells where one came from that has left its group and lost its parent. */
export const MARK_VARIABLE = "RIZIRO_PROCESS_MARK";

export interface ProcessEntry {
  pid: number;
  parent: number;
  /** Windows has no groups. */
  group?: number;
  /** Windows shows nobody another process's environment. */
  mark?: string | undefined;
  /** Only on Windows, where `parent` stays what it was when that process is gone and its id is given to another. */
  startedAt?: number;
}

const MARK = new RegExp(`(?:^|[\\0 ])${MARK_VARIABLE}=([^\\0 ]+)`);
const LISTING = { timeoutMs: 10_000 };

export async function readProcessTable(): Promise<ProcessEntry[]> {
  if (process.platform === "linux") return readProcFolder();
  if (process.platform !== "win32") {
    return parsePsListing(
      (await runProcess("/bin/ps", ["-axEww", "-o", "pid=,ppid=,pgid=,stat=,command="], LISTING)).stdout,
    );
  }
  const powerShell = path.join(
    process.env["SystemRoot"] ?? "C:\\Windows",
    "System32/WindowsPowerShell/v1.0/powershell.exe",
  );
  const script =
    "Get-CimInstance Win32_Process | Where-Object CreationDate | ForEach-Object { '{0} {1} {2:o}' -f $_.ProcessId, $_.ParentProcessId, $_.CreationDate }";
  return parseWindowsListing(
    (await runProcess(powerShell, ["-NoProfile", "-NonInteractive", "-Command", script], LISTING)).stdout,
  );
}

async function readProcFolder(): Promise<ProcessEntry[]> {
  // A process may end at any moment, and those of other users keep their environment to themselves.
  const read = (pid: string, file: string) => readFile(`/proc/${pid}/${file}`, "latin1").catch(() => "");
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const entries = await Promise.all(
    pids.map(async (pid) => {
      const stat = await read(pid, "stat");
      const [state, parent, group] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      const isOfKernel = group === "0";
      if (!stat || state === "Z" || isOfKernel) return [];
      const mark = MARK.exec(await read(pid, "environ"))?.[1];
      return [{ pid: Number(pid), parent: Number(parent), group: Number(group), mark }];
    }),
  );
  return entries.flat();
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

/** Lines of id, parent and time of creation. */
export function parseWindowsListing(text: string): ProcessEntry[] {
  return [...text.matchAll(/^(\d+) (\d+) (\S+)/gm)].map(([, pid, parent, created]) => ({
    pid: Number(pid),
    parent: Number(parent),
    startedAt: Date.parse(created!),
  }));
}
