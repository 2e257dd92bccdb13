export interface TerminalRequest {
  terminalId: string;
  sessionId?: string;
  cwd?: string;
  cols: number;
  rows: number;
}

export interface TerminalState {
  terminalId: string;
  sessionId?: string;
  title: string;
  cwd: string;
  pid: number;
}

export interface TerminalSnapshot {
  output: string;
  /** Number of the last batch in `output`; 0 when there is none. */
  sequence: number;
}

export interface TerminalOutputEvent {
  terminalId: string;
  /** Counts from 1 without gaps. */
  sequence: number;
  data: string;
}

export interface TerminalExitEvent {
  terminalId: string;
  /** -1 when the program that runs terminals went down. */
  exitCode: number;
  signal?: number;
}
