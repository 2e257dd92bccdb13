import type { ProcessScope } from "../processes";

/** A command that has just been started. */
export interface StartedCommand {
  command: string;
  pid: number;
  /** Holds the command and all that it starts, and nothing else. */
  scope: ProcessScope;
}

/** Hears of a command for as long as anything of it is left, also after its call has been answered. */
export interface CommandWatch {
  onOutput(piece: Buffer, stream: "stdout" | "stderr"): void;
  onExit(exitCode: number): void;
}
