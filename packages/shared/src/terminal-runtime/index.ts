/** What the host and the program that runs the terminals say to each other. */
import type { TerminalExitEvent, TerminalOutputEvent, TerminalRequest, TerminalState } from "../messages";

export type TerminalRuntimeRequest =
  | { type: "terminal.create"; input: Pick<TerminalRequest, "terminalId"> & Partial<TerminalRequest> }
  | { type: "terminal.input"; input: { terminalId: string; data: string } }
  | { type: "terminal.resize"; input: { terminalId: string; cols: number; rows: number } }
  /** Nobody waits for the output up to this batch any more. While too much is waited for, the shell stands still. */
  | { type: "terminal.taken"; input: { terminalId: string; sequence: number } }
  | { type: "terminal.kill"; terminalId: string }
  | { type: "terminal.shutdown" };

export type TerminalRuntimeEvent =
  | { type: "terminal.ready"; pid: number }
  | { type: "terminal.created"; state: TerminalState }
  | { type: "terminal.output"; event: TerminalOutputEvent }
  | { type: "terminal.exit"; event: TerminalExitEvent }
  | { type: "terminal.error"; terminalId: string; message: string }
  | { type: "terminal.stopped" };
