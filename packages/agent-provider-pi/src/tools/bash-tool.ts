import type { BashOperations } from "@earendil-works/pi-coding-agent";
import type { Shell } from "@riziro/agent-core/shell";
import type { PiLibrary } from "../library/load";
import { fromLibrary, type PiTool } from "./definition";

/** The library collects and shortens the output; the command itself runs in our shell, with our variables. */
export function createBashTool({ pi, cwd, shell }: { pi: PiLibrary; cwd: string; shell: Shell }): PiTool {
  const operations: BashOperations = {
    async exec(command, folder, { onData, signal, timeout }) {
      const timeoutMs = timeout === undefined ? undefined : timeout * 1000;
      const end = await shell.runCommand(command, {
        cwd: folder,
        signal,
        timeoutMs,
        onStdout: onData,
        onStderr: onData,
      });
      // The library knows these two by their words.
      if (end.aborted) throw new Error("aborted");
      if (end.timedOut) throw new Error(`timeout:${timeout}`);
      return { exitCode: end.exitCode };
    },
  };
  const tool = fromLibrary(pi.createBashToolDefinition(cwd, { operations, exposeSessionEnvironment: false }));
  return {
    ...tool,
    // The details would hold the output a second time.
    execute: async (...call) => ({ ...(await tool.execute(...call)), details: undefined }),
  };
}
