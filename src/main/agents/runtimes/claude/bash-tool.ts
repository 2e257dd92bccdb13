/**
 * Stands in for the library's own Bash, under its name and with its inputs. Run by the host, a command is in the
 * person's sight as it is on the others, and what it starts does not end with the library's program.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import {
  backgroundFields,
  defineAgentTool,
  textOutcome,
  type AgentQueryRequest,
  type AgentTool,
} from "@riziro/agent-core/contract";
import { createOutputTail, type Shell } from "@riziro/agent-core/shell";
import * as z from "zod";

const USUAL_MS = 120_000;
const LONGEST_MS = 600_000;
/** In any script this stays below what the library takes of one result. */
export const MOST_READ_CHARACTERS = 16_000;

/**
 * A background call goes to the host's commands and returns what they answer. A foreground call
 * runs in the shell, gathers both streams in one tail and returns its end, marked as an error
 * unless the command succeeded.
 */
export function createBashTool({ cwd, commands, stateDirectories }: AgentQueryRequest, shell: Shell): AgentTool {
  return defineAgentTool({
    server: "shell",
    name: "Bash",
    knownAs: "Bash",
    leaves: "nothing",
    description:
      "The Bash tool: executes a bash command and returns its output. Every call starts in the working directory, " +
      "with a new shell. Of long output the end is returned, and a file with more of it is named.",
    input: () =>
      z.object({
        command: z.string().describe("The command to execute."),
        timeout: z.number().optional().describe(`Milliseconds. Default ${USUAL_MS}, at most ${LONGEST_MS}.`),
        ...backgroundFields.shape,
      }),
    async run({ timeout = 0, ...input }, { toolUseId, signal }) {
      const { command } = input;
      if (input.run_in_background) return textOutcome(await commands.startInBackground(input, toolUseId));
      // A missing, zero or negative timeout means the usual 120 seconds, and 900000 is cut to
      // 600000.
      const timeoutMs = timeout > 0 ? Math.min(timeout, LONGEST_MS) : USUAL_MS;
      const tail = createOutputTail();
      const { exitCode, timedOut, aborted } = await shell.runCommand(command, {
        cwd,
        signal,
        timeoutMs,
        onStdout: (piece) => tail.append(piece, "stdout"),
        onStderr: (piece) => tail.append(piece, "stderr"),
        watch: (started) => commands.watch({ ...started, command, intent: input.description }, toolUseId),
      });
      const output = await shorten(tail, join(stateDirectories.session, "command-output"));
      // An exit code of 0 is not enough: a command that was aborted or timed out counts as failed
      // whatever its code. A silent success still gets some words, so the result is never empty.
      if (exitCode === 0 && !timedOut && !aborted) return textOutcome(output || "(no output)");
      const failure = aborted
        ? "Command aborted"
        : timedOut
          ? `Command timed out after ${timeoutMs / 1000} seconds`
          : `Exit code ${exitCode}`;
      // Without output the trim also removes the line break, leaving for example just "Exit code
      // 1".
      return { ...textOutcome(`${failure}\n${output}`.trimEnd()), isError: true };
    },
  });
}

/**
 * Returns the end of the output and, if that is not all of it, saves what the tail still holds to
 * a new file and names it in a closing note.
 */
async function shorten(tail: ReturnType<typeof createOutputTail>, folder: string): Promise<string> {
  const { output, isTruncated } = tail.read(MOST_READ_CHARACTERS);
  if (!isTruncated) return output.trimEnd();
  // Read without the limit, the tail gives all it has kept. That may be cut as well, which is why
  // the note says either "Full output" or "More of it".
  const kept = tail.read();
  const file = join(folder, `${randomUUID()}.log`);
  // Output can hold private data, so folder and file are open to their owner only. A failed write
  // becomes part of the note instead of an exception, because the command has already run and its
  // result must still arrive.
  const note = await mkdir(folder, { recursive: true, mode: 0o700 })
    .then(() => writeFile(file, kept.output, { mode: 0o600 }))
    .then(
      () => `${kept.isTruncated ? "More of it" : "Full output"}: ${file}`,
      (error: Error) => `The rest could not be saved (${error.message})`,
    );
  return `${output.trimEnd()}\n\n[Showing last ${MOST_READ_CHARACTERS} characters. ${note}]`;
}
