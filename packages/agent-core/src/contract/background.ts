import * as z from "zod";
import type { ProcessScope } from "../processes";

/** A command that has just been started. */
export interface StartedCommand {
  command: string;
  /** What it is for, where the agent has said so. */
  intent?: string | undefined;
  pid: number;
  /** Holds the command and all that it starts, and nothing else. */
  scope: ProcessScope;
}

/** Hears of a command for as long as anything of it is left, also after its call has been answered. */
export interface CommandWatch {
  onOutput(piece: Buffer, stream: "stdout" | "stderr"): void;
  onExit(exitCode: number): void;
}

/** What the shell tool of every runtime takes beside its command. */
export const backgroundFields = z.object({
  description: z.string().optional().describe("What it is for, in a few words of the user's language."),
  run_in_background: z
    .boolean()
    .optional()
    .describe(
      "Answers at once with a task id, and sets no time limit. For servers, watchers, and builds or tests that take " +
        "minutes; do not add `&` or `nohup`. It goes on after your reply, the user can see and stop it, and you are " +
        "woken with its output when it ends: so end your reply rather than poll or sleep.",
    ),
  keeps_running: z
    .boolean()
    .optional()
    .describe("With run_in_background: true for a server or watcher, which has no end to wait for."),
});

/** The host's share in an agent's commands. */
export interface HostCommands {
  /** Told of each command whose call waits for it. Some are kept in the person's sight. */
  watch(started: StartedCommand, toolUseId: string): CommandWatch | undefined;
  /** Answers what the agent reads. The task outlives the query. */
  startInBackground(input: { command: string } & z.output<typeof backgroundFields>, toolUseId: string): Promise<string>;
}
