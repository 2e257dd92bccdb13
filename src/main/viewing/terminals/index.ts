/**
 * The person's shells. They run in a program of their own (`src/utility/terminal-runtime`), each for the window that
 * opened it. A shell goes no faster than the page draws, outlives a reload, and ends with its tab or the host.
 */
import { membersOf, readProcessTable, sweep } from "@riziro/agent-core/processes";
import type { DesktopWindow } from "@riziro/desktop";
import type { TerminalExitEvent, TerminalRequest, TerminalSnapshot, TerminalState } from "@riziro/shared/messages";
import { createOutputRecord, type OutputRecord } from "./output-record";
import { createTerminalRuntimeClient, type RuntimeClientPorts } from "./runtime-client";

interface TerminalsPorts extends Pick<RuntimeClientPorts, "program" | "environment"> {
  /** Where an agent's session works; undefined where nobody knows it. */
  folderOf(sessionId: string): string | undefined;
  /** The person has sent a line to a shell that was opened in this folder. */
  onCommand?(folder: string): void;
  /** The windows in which a session has its tab. */
  windowsWith(sessionId: string): readonly DesktopWindow[];
}

/**
 * Every terminal belongs to the window that opened it, until its session goes to another one. Only this window hears
 * it, writes to it and ends it.
 */
export interface Terminals {
  create(window: DesktopWindow, request: TerminalRequest): Promise<TerminalState>;
  write(window: DesktopWindow, terminalId: string, data: string): void;
  resize(window: DesktopWindow, terminalId: string, cols: number, rows: number): void;
  kill(window: DesktopWindow, terminalId: string): void;
  snapshot(window: DesktopWindow, terminalId: string): Promise<TerminalSnapshot | null>;
  list(window: DesktopWindow): TerminalState[];
  /** The page has drawn the output up to this batch; null when it no longer draws it. */
  drawn(window: DesktopWindow, terminalId: string, sequence: number | null): void;
  /** The terminals in which something runs besides the shell: of one window, of these sessions, or all. */
  busy(place?: DesktopWindow | readonly string[]): Promise<BusyTerminal[]>;
  stop(): Promise<void>;
}

interface BusyTerminal {
  terminalId: string;
  /** What runs in it besides the shell. */
  pids: number[];
}

interface Terminal {
  sessionId: string | undefined;
  folder: string | undefined;
  owner: DesktopWindow;
  created: Promise<TerminalState>;
  /** Once it runs. */
  state?: TerminalState;
  startedAt: number;
  output: OutputRecord;
  /** Then the shell goes no faster than the page. */
  isDrawn: boolean;
  /** Nobody looks for it any more. */
  isEnding: boolean;
  /** Ends the watch on its window. */
  release(): void;
}

const isOfSessions = (place: DesktopWindow | readonly string[]): place is readonly string[] => Array.isArray(place);

export function createTerminals({ folderOf, windowsWith, onCommand, ...ports }: TerminalsPorts): Terminals {
  const terminals = new Map<string, Terminal>();

  const runtime = createTerminalRuntimeClient({
    ...ports,
    onOutput(event) {
      const terminal = terminals.get(event.terminalId);
      if (!terminal) return;
      terminal.output.add(event);
      ownerOf(event.terminalId, terminal).send("terminal:output", event);
      if (!terminal.isDrawn) take(event.terminalId, event.sequence);
    },
    onExit: ended,
    onDown(message) {
      console.warn("[终端]", message);
      const roots = shells();
      // Some shells do not mind that their terminal has gone, and would run on where nobody sees them.
      if (roots.length > 0) sweep({ roots, isPersons: true }).catch((error: unknown) => console.error("[终端]", error));
      for (const terminalId of [...terminals.keys()]) ended({ terminalId, exitCode: -1 });
    },
  });

  const shells = () =>
    [...terminals.values()].flatMap(({ state, startedAt }) => (state ? [{ pid: state.pid, startedAt }] : []));
  const take = (terminalId: string, sequence: number) =>
    runtime.tell({ type: "terminal.taken", input: { terminalId, sequence } });

  function ended(event: TerminalExitEvent): void {
    const terminal = terminals.get(event.terminalId);
    if (!terminal) return;
    ownerOf(event.terminalId, terminal).send("terminal:exit", event);
    forget(event.terminalId, terminal);
  }

  function forget(terminalId: string, terminal: Terminal): void {
    terminals.delete(terminalId);
    terminal.release();
  }

  /** A terminal that is still being created ends when it is there. */
  function end(terminalId: string, terminal: Terminal): void {
    terminal.isEnding = true;
    terminal.created.then(
      () => runtime.tell({ type: "terminal.kill", terminalId }),
      () => {},
    );
  }

  function undrawn(terminalId: string, terminal: Terminal): void {
    terminal.isDrawn = false;
    take(terminalId, terminal.output.sequence);
  }

  function ownerOf(terminalId: string, terminal: Terminal): DesktopWindow {
    const windows = terminal.sessionId === undefined ? [] : windowsWith(terminal.sessionId);
    if (windows[0] && !windows.includes(terminal.owner)) {
      terminal.release();
      terminal.owner = windows[0];
      terminal.release = watchOwner(terminalId, terminal);
      undrawn(terminalId, terminal);
    }
    return terminal.owner;
  }

  function watchOwner(terminalId: string, terminal: Terminal): () => void {
    const { owner } = terminal;
    const releases = [
      owner.on("closed", () => ownerOf(terminalId, terminal) === owner && end(terminalId, terminal)),
      // The page that drew it is gone, and the next one begins with a snapshot.
      owner.on("loaded", () => undrawn(terminalId, terminal)),
      owner.on("crashed", () => undrawn(terminalId, terminal)),
    ];
    return () => releases.forEach((release) => release());
  }

  function ownedBy(window: DesktopWindow, terminalId: string): Terminal | undefined {
    const terminal = terminals.get(terminalId);
    return terminal && ownerOf(terminalId, terminal) === window ? terminal : undefined;
  }

  return {
    async create(window, request) {
      const { terminalId, sessionId } = request;
      const existing = terminals.get(terminalId);
      if (existing) return existing.created;
      const cwd = request.cwd ?? (sessionId === undefined ? undefined : folderOf(sessionId));
      const created = runtime.create({ ...request, ...(cwd !== undefined && { cwd }) });
      const terminal: Terminal = {
        sessionId,
        folder: cwd,
        owner: window,
        created,
        startedAt: Date.now(),
        output: createOutputRecord(),
        isDrawn: false,
        isEnding: false,
        release: () => {},
      };
      terminal.release = watchOwner(terminalId, terminal);
      terminals.set(terminalId, terminal);
      try {
        return (terminal.state = await created);
      } catch (error) {
        if (terminals.get(terminalId) === terminal) forget(terminalId, terminal);
        throw error;
      }
    },
    write(window, terminalId, data) {
      const terminal = ownedBy(window, terminalId);
      if (!terminal) throw new Error("终端不存在");
      if (terminal.folder !== undefined && data.includes("\r")) onCommand?.(terminal.folder);
      runtime.tell({ type: "terminal.input", input: { terminalId, data } });
    },
    resize(window, terminalId, cols, rows) {
      if (ownedBy(window, terminalId)) runtime.tell({ type: "terminal.resize", input: { terminalId, cols, rows } });
    },
    kill(window, terminalId) {
      const terminal = ownedBy(window, terminalId);
      if (terminal) end(terminalId, terminal);
    },
    async snapshot(window, terminalId) {
      const state = await ownedBy(window, terminalId)?.created.catch(() => undefined);
      return (state && ownedBy(window, terminalId)?.output.snapshot()) ?? null;
    },
    list: (window) =>
      [...terminals].flatMap(([terminalId, terminal]) => {
        const { state, isEnding } = terminal;
        return state && !isEnding && ownerOf(terminalId, terminal) === window ? [state] : [];
      }),
    drawn(window, terminalId, sequence) {
      const terminal = ownedBy(window, terminalId);
      if (!terminal) return;
      if (sequence === null) return undrawn(terminalId, terminal);
      terminal.isDrawn = true;
      take(terminalId, sequence);
    },
    async busy(place) {
      const isAsked = (id: string, terminal: Terminal) =>
        !place || (isOfSessions(place) ? place.includes(terminal.sessionId ?? "") : ownerOf(id, terminal) === place);
      const asked = [...terminals].filter(([id, terminal]) => isAsked(id, terminal));
      const table = asked.some(([, { state }]) => state) ? await readProcessTable() : [];
      return asked.flatMap(([terminalId, { state, startedAt }]) => {
        if (!state) return [];
        const members = membersOf({ roots: [{ pid: state.pid, startedAt }] }, table);
        const pids = members.filter((pid) => pid !== state.pid);
        return pids.length > 0 ? [{ terminalId, pids }] : [];
      });
    },
    stop: runtime.stop,
  };
}
