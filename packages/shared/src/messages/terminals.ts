import { notice, push, request } from "./row";
import type {
  TerminalExitEvent,
  TerminalOutputEvent,
  TerminalRequest,
  TerminalSnapshot,
  TerminalState,
} from "./types/terminal";

/** Terminal tabs. */
export const terminalMessages = {
  "terminal:create": request<[input: TerminalRequest], TerminalState>().as("createTerminal"),
  "terminal:input": request<[input: { terminalId: string; data: string }], void>().as("writeTerminal"),
  "terminal:resize": request<[input: { terminalId: string; cols: number; rows: number }], void>().as("resizeTerminal"),
  "terminal:kill": request<[terminalId: string], void>().as("killTerminal"),
  "terminal:snapshot": request<[terminalId: string], TerminalSnapshot | null>().as("getTerminalSnapshot"),
  /** The terminals in which something runs besides the shell: of this window, or of these sessions in whichever one. */
  "terminal:busy": request<[sessionIds?: readonly string[]], string[]>().as("listBusyTerminals"),
  "terminal:list": request<[], TerminalState[]>().as("listTerminals"),
  /** The page has drawn the output up to this batch, so the shell may go on; null when it no longer draws it. */
  "terminal:drawn": notice<[drawn: { terminalId: string; sequence: number | null }]>().as("reportTerminalDrawn"),
  "terminal:output": push<[output: TerminalOutputEvent]>().as("onTerminalOutput"),
  "terminal:exit": push<[exit: TerminalExitEvent]>().as("onTerminalExit"),
};
