import { runProcess } from "@riziro/desktop/processes";

/** Runs a system program with an argument list, without a shell, and resolves with what it wrote. */
export type RunCommand = (command: string, args: readonly string[]) => Promise<string>;

export const runSystemProgram: RunCommand = async (command, args) => {
  const { exitCode, stdout, stderr } = await runProcess(command, args, { timeoutMs: 5000 });
  if (exitCode !== 0) throw new Error(`${command}: ${stderr.trim()}`);
  return stdout;
};
