/** What Windows knows of all processes. Asked directly: PowerShell takes a second, and is forbidden on many machines. */
import { systemFunctions } from "./library";

interface WindowsProcess {
  pid: number;
  /** Stays what it was when that process has ended, and its id may be another's by now. */
  parent: number;
  /** Milliseconds since the epoch. */
  startedAt: number;
}

const system = systemFunctions("ntdll.dll", {
  NtQuerySystemInformation: "int NtQuerySystemInformation(int, void *, uint32_t, void *)",
  NtQueryInformationProcess: "int NtQueryInformationProcess(uintptr_t, int, void *, uint32_t, void *)",
});
const kernel = systemFunctions("kernel32.dll", {
  QueryFullProcessImageNameW: "int QueryFullProcessImageNameW(uintptr_t, uint32_t, void *, void *)",
  OpenProcess: "uintptr_t OpenProcess(uint32_t, int, uint32_t)",
  CloseHandle: "int CloseHandle(uintptr_t)",
});
const network = systemFunctions("iphlpapi.dll", {
  GetExtendedTcpTable: "uint32_t GetExtendedTcpTable(void *, void *, int, uint32_t, int, uint32_t)",
});

const PROCESSES = 5;
const COMMAND_LINE = 60;
const MAY_BE_ASKED = 0x1000;
const LISTENERS = 3;
const MOST_BYTES = 64 * 1024 * 1024;

/** Fills a buffer that grows until the answer fits. */
function ask(what: string, question: (buffer: Buffer) => number): Buffer {
  for (let bytes = 256 * 1024; bytes <= MOST_BYTES; bytes *= 2) {
    const buffer = Buffer.alloc(bytes);
    if (question(buffer) === 0) return buffer;
  }
  throw new Error(`Windows 没有回答：${what}`);
}

export function listWindowsProcesses(): WindowsProcess[] {
  const table = ask("进程列表", (buffer) => system.NtQuerySystemInformation(PROCESSES, buffer, buffer.length, null));
  const processes: WindowsProcess[] = [];
  for (let at = 0; ;) {
    const next = table.readUInt32LE(at);
    const entry = table.subarray(at, next ? at + next : undefined);
    const startedAt = sinceEpoch(entry.readBigInt64LE(32));
    const [pid, parent] = [80, 88].map((offset) => Number(entry.readBigUInt64LE(offset)));
    // The system itself has no beginning. A console is part of the programs in it, and ends with the last of them.
    if (startedAt > 0 && !entry.includes(CONSOLE)) processes.push({ pid: pid!, parent: parent!, startedAt });
    if (next === 0) return processes;
    at += next;
  }
}

const CONSOLE = Buffer.from("conhost.exe", "utf16le");
const MS_FROM_1601 = 11_644_473_600_000;
const sinceEpoch = (ticks: bigint) => Number(ticks / 10_000n) - MS_FROM_1601;

/** Of an older Windows, only the program. Empty for processes of other users. */
export function commandLineOf(pid: number): string {
  const program = kernel.OpenProcess(MAY_BE_ASKED, 0, pid);
  if (!program) return "";
  try {
    // A length, its capacity, an address, and the text behind them.
    const answer = Buffer.alloc(16 + 65_536);
    const status = system.NtQueryInformationProcess(program, COMMAND_LINE, answer, answer.length, null);
    if (status === 0) return answer.toString("utf16le", 16, 16 + answer.readUInt16LE(0));
    const characters = Buffer.alloc(4);
    characters.writeUInt32LE(answer.length / 2);
    if (!kernel.QueryFullProcessImageNameW(program, 0, answer, characters)) return "";
    return answer.toString("utf16le", 0, characters.readUInt32LE(0) * 2);
  } finally {
    kernel.CloseHandle(program);
  }
}

const user = systemFunctions("user32.dll", {
  FindWindowExW: "uintptr_t FindWindowExW(uintptr_t, uintptr_t, void *, void *)",
  GetClassNameW: "int GetClassNameW(uintptr_t, void *, int)",
  GetWindowThreadProcessId: "uint32_t GetWindowThreadProcessId(uintptr_t, void *)",
  IsWindowVisible: "int IsWindowVisible(uintptr_t)",
});

/** Those whom the person sees on their screen. What runs in a console has none of its own. */
export function programsWithWindows(): Set<number> {
  const programs = new Set<number>();
  const [owner, name] = [Buffer.alloc(4), Buffer.alloc(512)];
  for (let window = 0; (window = user.FindWindowExW(0, window, null, null));) {
    if (!user.IsWindowVisible(window)) continue;
    const length = user.GetClassNameW(window, name, 256);
    if (/console/i.test(name.toString("utf16le", 0, length * 2))) continue;
    user.GetWindowThreadProcessId(window, owner);
    programs.add(owner.readUInt32LE());
  }
  return programs;
}

interface Listener {
  pid: number;
  port: number;
}

/** Of each kind of address: its number, the bytes of a row, and where port and process stand in one. */
const ADDRESS_KINDS = [
  [2, 24, 8, 20],
  [23, 56, 20, 52],
] as const;

export function listListeners(): Listener[] {
  return ADDRESS_KINDS.flatMap(([kind, rowBytes, portAt, pidAt]) => {
    const table = ask("端口列表", (buffer) => {
      const size = Buffer.alloc(4);
      size.writeUInt32LE(buffer.length);
      return network.GetExtendedTcpTable(buffer, size, 0, kind, LISTENERS, 0);
    });
    return Array.from({ length: table.readUInt32LE(0) }, (_, index) => {
      const row = 4 + index * rowBytes;
      return { pid: table.readUInt32LE(row + pidAt), port: table.readUInt16BE(row + portAt) };
    });
  });
}
