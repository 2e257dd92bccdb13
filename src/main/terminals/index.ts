/*
 * Keeps a table of terminals by id and stands between the windows and the runtime that runs the
 * shells. Output goes from the runtime into a record and on to the owner's page, and the number of
 * the last batch taken goes back to the runtime. While a page draws, that number comes from the
 * page; otherwise it is sent at once. An entry is made before the runtime has answered, and goes
 * when the terminal exits, its creation fails or the runtime goes down.
 */
import type { DesktopWindow } from "@riziro/desktop";
import type { TerminalExitEvent, TerminalRequest, TerminalSnapshot, TerminalState } from "@riziro/shared/messages";
import { createOutputRecord, type OutputRecord } from "./output-record";
import { createTerminalRuntimeClient, type RuntimeClientPorts } from "./runtime-client";

export interface TerminalsPorts extends Pick<RuntimeClientPorts, "program" | "environment"> {
  /** Where an agent's session works; undefined where nobody knows it. */
  folderOf(sessionId: string): string | undefined;
}

/** Every terminal belongs to the window that opened it: only this one hears it, writes to it and ends it. */
export interface Terminals {
  /**
   * A second call with the same id gets the promise of the first, whatever its window or request.
   */
  create(window: DesktopWindow, request: TerminalRequest): Promise<TerminalState>;
  /**
   * Throws for a window that does not own the terminal, while resize, kill and drawn do nothing
   * then.
   */
  write(window: DesktopWindow, terminalId: string, data: string): void;
  resize(window: DesktopWindow, terminalId: string, cols: number, rows: number): void;
  /**
   * Only asks for the end. The terminal stays in the table until its exit is reported.
   */
  kill(window: DesktopWindow, terminalId: string): void;
  /**
   * Null for an unknown terminal, for one that could not be created, and for one that ended during
   * the wait.
   */
  snapshot(terminalId: string): Promise<TerminalSnapshot | null>;
  /**
   * Leaves out those still being created, as they have no state yet.
   */
  list(window: DesktopWindow): TerminalState[];
  /** The page has drawn the output up to this batch; null when it no longer draws it. */
  drawn(window: DesktopWindow, terminalId: string, sequence: number | null): void;
  stop(): Promise<void>;
}

interface Terminal {
  owner: DesktopWindow;
  created: Promise<TerminalState>;
  /** Once it runs. */
  state?: TerminalState;
  output: OutputRecord;
  /** Then the shell goes no faster than the page. */
  isDrawn: boolean;
  release(): void;
}

export function createTerminals({ folderOf, ...ports }: TerminalsPorts): Terminals {
  const terminals = new Map<string, Terminal>();

  const runtime = createTerminalRuntimeClient({
    ...ports,
    onOutput(event) {
      const terminal = terminals.get(event.terminalId);
      if (!terminal) return;
      // Recorded before it is sent, so a snapshot is never behind what the page was given.
      terminal.output.add(event);
      terminal.owner.send("terminal:output", event);
      // No page will confirm this batch, so it is confirmed here, or the shell would be held back.
      if (!terminal.isDrawn) take(event.terminalId, event.sequence);
    },
    onExit: ended,
    onDown(message) {
      console.warn("[终端]", message);
      // Works on a copy of the ids because each end removes one. The runtime can give no exit code
      // now, so -1 stands in for it.
      for (const terminalId of [...terminals.keys()]) ended({ terminalId, exitCode: -1 });
    },
  });

  const take = (terminalId: string, sequence: number) =>
    runtime.tell({ type: "terminal.taken", input: { terminalId, sequence } });

  function ended(event: TerminalExitEvent): void {
    // The entry is removed first, so a second end for the same id tells the window nothing.
    const terminal = forget(event.terminalId);
    terminal?.owner.send("terminal:exit", event);
  }

  function forget(terminalId: string): Terminal | undefined {
    const terminal = terminals.get(terminalId);
    terminals.delete(terminalId);
    terminal?.release();
    return terminal;
  }

  /** One that is still being created ends when it is there. */
  function end(terminalId: string, { created }: Terminal): void {
    // Waits for the creation, as there is nothing to kill before. If it fails, nothing is left to
    // end, and the empty handler keeps the rejection from going unhandled.
    created.then(
      () => runtime.tell({ type: "terminal.kill", terminalId }),
      () => {},
    );
  }

  function undrawn(terminalId: string, terminal: Terminal): void {
    terminal.isDrawn = false;
    // Confirms all that has been recorded, including batches the former page never confirmed, so
    // the shell can go on.
    take(terminalId, terminal.output.sequence);
  }

  function ownedBy(window: DesktopWindow, terminalId: string): Terminal | undefined {
    const terminal = terminals.get(terminalId);
    return terminal?.owner === window ? terminal : undefined;
  }

  return {
    async create(window, request) {
      const { terminalId, sessionId } = request;
      const existing = terminals.get(terminalId);
      if (existing) return existing.created;
      // A folder in the request comes before that of the session.
      const cwd = request.cwd ?? (sessionId === undefined ? undefined : folderOf(sessionId));
      const created = runtime.create({ ...request, ...(cwd !== undefined && { cwd }) });
      // The handlers name the terminal before it is declared, which works as long as the window
      // does not call them while they are being registered.
      const releases = [
        window.on("closed", () => end(terminalId, terminal)),
        // The page that drew it is gone, and the next one begins with a snapshot.
        window.on("loaded", () => undrawn(terminalId, terminal)),
        window.on("crashed", () => undrawn(terminalId, terminal)),
      ];
      const terminal: Terminal = {
        owner: window,
        created,
        output: createOutputRecord(),
        isDrawn: false,
        release: () => releases.forEach((release) => release()),
      };
      // Entered before the wait, so that a second call finds it and early output has somewhere to
      // go.
      terminals.set(terminalId, terminal);
      try {
        return (terminal.state = await created);
      } catch (error) {
        // During the wait the entry may have been removed and the id taken by another terminal,
        // which must stay.
        if (terminals.get(terminalId) === terminal) forget(terminalId);
        throw error;
      }
    },
    write(window, terminalId, data) {
      if (!ownedBy(window, terminalId)) throw new Error("终端不存在");
      runtime.tell({ type: "terminal.input", input: { terminalId, data } });
    },
    resize(window, terminalId, cols, rows) {
      if (ownedBy(window, terminalId)) runtime.tell({ type: "terminal.resize", input: { terminalId, cols, rows } });
    },
    kill(window, terminalId) {
      const terminal = ownedBy(window, terminalId);
      if (terminal) end(terminalId, terminal);
    },
    async snapshot(terminalId) {
      const terminal = terminals.get(terminalId);
      const state = await terminal?.created.catch(() => undefined);
      // Compared again after the wait, because the id may by now be gone or belong to another
      // terminal.
      return state && terminals.get(terminalId) === terminal ? terminal!.output.snapshot() : null;
    },
    list: (window) => [...terminals.values()].flatMap(({ owner, state }) => (owner === window && state ? [state] : [])),
    drawn(window, terminalId, sequence) {
      const terminal = ownedBy(window, terminalId);
      if (!terminal) return;
      if (sequence === null) return undrawn(terminalId, terminal);
      // From here on the page sets the pace, until it sends null, loads anew or crashes.
      terminal.isDrawn = true;
      take(terminalId, sequence);
    },
    stop: runtime.stop,
  };
}
