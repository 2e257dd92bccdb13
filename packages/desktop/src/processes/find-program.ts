import { accessSync, constants, statSync } from "node:fs";
import path from "node:path";

export type Environment = Readonly<Record<string, string | undefined>>;

/**
 * Absolute path of a program on the PATH. Relative entries of the PATH are passed over, and so is the current
 * folder, which Windows would search first: a project folder must not decide which program runs.
 */
export function findProgram(name: string, environment: Environment = process.env): string | undefined {
  const isWindows = process.platform === "win32";
  const extensions = isWindows && !/\.(exe|com|cmd|bat)$/i.test(name) ? [".exe", ".com"] : [""];
  for (const folder of pathEntries(environment, isWindows)) {
    for (const extension of extensions) {
      const candidate = path.join(folder, name + extension);
      if (isProgram(candidate)) return candidate;
    }
  }
  return undefined;
}

function pathEntries(environment: Environment, isWindows: boolean): string[] {
  const name = isWindows ? Object.keys(environment).find((key) => key.toUpperCase() === "PATH") : "PATH";
  const entries = (name && environment[name])?.split(path.delimiter) ?? [];
  return entries.filter((entry) => path.isAbsolute(entry));
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
