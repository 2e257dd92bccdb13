import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { findProgram, runProcess, type Environment, type ProcessResult } from "@riziro/desktop/processes";

/** All that this feature sees of the computer, so that every system's way can be tried on any other. */
export interface Machine {
  readonly platform: NodeJS.Platform;
  /** The host's own variables: what is changed here, every later program inherits. */
  readonly env: Record<string, string | undefined>;
  readonly home: string;
  exists(file: string): boolean;
  /** On the host's PATH. */
  find(program: string): string | undefined;
  run(
    program: string,
    args: readonly string[],
    options: { timeoutMs: number; env?: Environment },
  ): Promise<ProcessResult>;
}

export const thisMachine = (): Machine => ({
  platform: process.platform,
  env: process.env,
  home: homedir(),
  exists: existsSync,
  find: findProgram,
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

/** Programs of Windows write UTF-16, UTF-8 or the system's code page, and do not say which. */
export function decodeCommandOutput(bytes: Uint8Array): string {
  const hasByteOrderMark = bytes.length > 2 && bytes[0] === 0xff && bytes[1] === 0xfe;
  const looksWide = hasByteOrderMark || (bytes.length > 4 && bytes[1] === 0 && bytes[3] === 0);
  for (const encoding of [...(looksWide ? ["utf-16le"] : []), "utf-8", "gbk"]) {
    const text = new TextDecoder(encoding).decode(bytes);
    if (!text.includes("\uFFFD")) return text;
  }
  return new TextDecoder("utf-16le").decode(bytes);
}
