import { existsSync } from "node:fs";
import { homedir } from "node:os";
import {
  decodeCommandOutput,
  findProgram,
  registry,
  runProcess,
  type Environment,
  type ProcessResult,
} from "@riziro/desktop/processes";

/** All that this feature sees of the computer, so that every system's way can be tried on any other. */
export interface Machine {
  readonly platform: NodeJS.Platform;
  /** The host's own variables: what is changed here, every later program inherits. */
  readonly env: Record<string, string | undefined>;
  readonly home: string;
  exists(file: string): boolean;
  /** On the host's PATH. */
  find(program: string): string | undefined;
  /** From Windows' registry. */
  registryText(key: string, name: string): string | undefined;
  run(
    program: string,
    args: readonly string[],
    options: { timeoutMs: number; env?: Environment; cwd?: string },
  ): Promise<ProcessResult>;
}

export const thisMachine = (): Machine => ({
  platform: process.platform,
  env: process.env,
  home: homedir(),
  exists: existsSync,
  find: findProgram,
  registryText(key, name) {
    try {
      return registry.read(key, name)?.toString();
    } catch (error) {
      console.warn("[Windows 环境] 无法读取注册表:", error);
      return undefined;
    }
  },
  run: runProcess,
});

/** What a program wrote; undefined when it failed in any way. */
export async function outputOf(
  machine: Machine,
  program: string,
  args: readonly string[],
  timeoutMs = 5_000,
): Promise<string | undefined> {
  const result = await machine.run(program, args, { timeoutMs }).catch(() => undefined);
  return result?.exitCode === 0 ? decodeCommandOutput(result.stdoutBytes) : undefined;
}
