/*
 * Keeps the shells by terminal id and turns requests into work on them, while output, exits and
 * errors leave through the one `post`. Each shell's data runs through its own `Output`, which
 * numbers the batches and pauses the shell until the receiver reports them as taken. A shell
 * leaves the map when it exits, not when its end is asked for, so its last output can still be
 * posted. Ending one also ends the processes found below it.
 */
import { statSync } from "node:fs";
import { homedir } from "node:os";
import { membersOf, readProcessTable, sweep } from "@riziro/agent-core/processes";
import { messageOf } from "@riziro/shared";
import type { TerminalState } from "@riziro/shared/messages";
import type { TerminalRuntimeEvent, TerminalRuntimeRequest } from "@riziro/shared/terminal-runtime";
import { spawn, type IPty } from "@lydell/node-pty";
import { createOutput, type Output } from "./output";
import { buildTerminalEnv, resolveDefaultShell } from "./shell";
import { readToTheEnd } from "./unread-output";

/**
 * Counted as string length, not as bytes.
 */
const MOST_INPUT = 65_536;
const MOST_CELLS = 500;
const LAST_WORDS_MS = 20;

type Request = Exclude<TerminalRuntimeRequest, { type: "terminal.shutdown" }>;

interface Terminal {
  pty: IPty;
  state: TerminalState;
  /**
   * Goes with the process id wherever a process is looked up or ended, as the system may give an
   * id again.
   */
  startedAt: number;
  output: Output;
}

interface Terminals {
  handleRequest(request: Request): void;
  /** Ends every shell with all that runs in it. */
  endAll(): Promise<void>;
}

/** Every shell of the application. It knows nothing of windows and sessions. */
export function createTerminals(post: (event: TerminalRuntimeEvent) => void): Terminals {
  const terminals = new Map<string, Terminal>();

  function createTerminal({ terminalId, sessionId, cwd, cols, rows }: InputOf<"terminal.create">): void {
    if (typeof terminalId !== "string" || !/^[\w-]{1,128}$/.test(terminalId)) throw new Error("终端 ID 无效");
    const existing = terminals.get(terminalId);
    // Asking again for an id that is in use answers with the present state and starts no second
    // shell.
    if (existing) return post({ type: "terminal.created", state: existing.state });

    const folder = resolveTerminalCwd(cwd);
    const { program, args, title } = resolveDefaultShell();
    const pty = spawn(program, args, {
      name: "xterm-256color",
      cols: normalizeDimension(cols),
      rows: normalizeDimension(rows),
      cwd: folder,
      env: buildTerminalEnv(),
    });
    // Must wrap the socket before the data listener below sets it reading.
    readToTheEnd(pty);
    // Runs only while the output is paused; both resuming and the exit must clear it, or it would
    // go on for ever.
    let lastWords: NodeJS.Timeout | undefined;
    const output = createOutput({
      post: (batch) => post({ type: "terminal.output", event: { terminalId, ...batch } }),
      pause() {
        pty.pause();
        // The library soon throws away what a shell that has ended leaves unread. That is little, and need not wait.
        lastWords = setInterval(() => isRunning(pty.pid) || pty.resume(), LAST_WORDS_MS);
      },
      resume() {
        clearInterval(lastWords);
        pty.resume();
      },
    });
    const state: TerminalState = { terminalId, ...(sessionId && { sessionId }), title, cwd: folder, pid: pty.pid };
    const terminal: Terminal = { pty, state, startedAt: Date.now(), output };
    terminals.set(terminalId, terminal);
    pty.onData(output.add);
    pty.onExit(({ exitCode, signal }) => {
      clearInterval(lastWords);
      // Sends what is still pending, so the last output event goes out before the exit event.
      output.end();
      if (terminals.get(terminalId) === terminal) terminals.delete(terminalId);
      post({ type: "terminal.exit", event: { terminalId, exitCode, ...(signal && { signal }) } });
    });
    post({ type: "terminal.created", state });
  }

  function writeInput({ terminalId, data }: InputOf<"terminal.input">): void {
    if (typeof data !== "string" || data.length > MOST_INPUT) throw new Error("终端输入无效或过长");
    const terminal = terminals.get(terminalId);
    if (!terminal) throw new Error("终端不存在");
    // Comes before the write, so that the echo of the key finds the mark set and skips the 16 ms
    // delay.
    terminal.output.answerNext();
    terminal.pty.write(data);
  }

  async function endAll(): Promise<void> {
    // Copied into an array first, because shells that exit meanwhile delete themselves from the
    // map.
    await Promise.all([...terminals.values()].map(endTerminal));
  }

  function act(request: Request): void {
    switch (request.type) {
      case "terminal.create":
        return createTerminal(request.input);
      case "terminal.input":
        return writeInput(request.input);
      case "terminal.resize": {
        const { terminalId, cols, rows } = request.input;
        // Resizing, taking and killing pass over an unknown id in silence, since the shell may
        // just have ended; only input for it is an error.
        return terminals.get(terminalId)?.pty.resize(normalizeDimension(cols), normalizeDimension(rows));
      }
      case "terminal.taken":
        return terminals.get(request.input.terminalId)?.output.taken(request.input.sequence);
      case "terminal.kill": {
        const terminal = terminals.get(request.terminalId);
        // Not waited for: the exit event tells when the shell has gone.
        if (terminal) void endTerminal(terminal);
      }
    }
  }

  return {
    endAll,
    handleRequest(request) {
      try {
        act(request);
      } catch (error) {
        const message = messageOf(error);
        // A kill request carries its id outside `input`, so an error there goes to the console and
        // not to the receiver.
        const terminalId = "input" in request ? request.input.terminalId : undefined;
        if (terminalId) post({ type: "terminal.error", terminalId, message });
        else console.error("[TerminalRuntime]", message);
      }
    },
  };
}

type InputOf<Type> = Extract<TerminalRuntimeRequest, { type: Type; input: unknown }>["input"];

/**
 * A shell takes what runs in it along, also what ignores the end of its terminal. They are looked up first: without
 * the shell nobody could tell whose they were.
 */
async function endTerminal({ pty, startedAt }: Terminal): Promise<void> {
  const family = { roots: [{ pid: pty.pid, startedAt }] };
  // Without a process table the list is empty, and the shell itself is still ended.
  const members = await readProcessTable().then(
    (table) => membersOf(family, table),
    () => [],
  );
  pty.kill();
  // Nobody reads a shell that stands still, and it could not end.
  pty.resume();
  // Runs after the kill for the members noted before it. Failure is logged and not thrown, so
  // `endAll` still waits for the other shells.
  await sweep({ roots: members.map((pid) => ({ pid, startedAt })), isPersons: true }).catch((error: unknown) =>
    console.error("[TerminalRuntime]", error),
  );
}

function resolveTerminalCwd(wanted: unknown): string {
  // A folder that is gone or was not given is replaced by the home folder.
  const folder = typeof wanted === "string" && isFolder(wanted) ? wanted : homedir();
  if (!isFolder(folder)) throw new Error("终端工作目录不可用");
  return folder;
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 sends nothing and only asks whether the process exists; it throws when there is
    // none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

const isFolder = (place: string) => statSync(place, { throwIfNoEntry: false })?.isDirectory() ?? false;

/**
 * Takes unknown input, as sizes come from outside: 2.9 gives 2, 0 gives 1, 900 gives 500, and NaN
 * gives 1.
 */
export const normalizeDimension = (cells: unknown): number =>
  typeof cells === "number" && Number.isFinite(cells) ? Math.min(Math.max(Math.floor(cells), 1), MOST_CELLS) : 1;
