import { accessSync, constants, lstatSync, statSync } from "node:fs";
import path from "node:path";
import { isEmptyStandIn } from "./stand-ins";

export type Environment = Readonly<Record<string, string | undefined>>;

/** Windows calls programs by their names without these. */
const WINDOWS_ENDINGS = [".exe", ".com", ".cmd", ".bat"];

/**
 * Absolute path of a program on the PATH. Relative entries of the PATH are passed over, and so is the current
 * folder, which Windows would search first: a project folder must not decide which program runs.
 */
export function findProgram(name: string, environment: Environment = process.env): string | undefined {
  for (const folder of pathEntries(environment)) {
    const program = programAt(path.join(folder, name));
    if (program && !isEmptyStandIn(program)) return program;
  }
  return undefined;
}

/** With the ending that Windows lets people leave out. */
export function programAt(file: string): string | undefined {
  const isWhole = process.platform !== "win32" || WINDOWS_ENDINGS.includes(path.extname(file).toLowerCase());
  return (isWhole ? [file] : WINDOWS_ENDINGS.map((ending) => file + ending)).find(isProgram);
}

/** A program that Windows brings along. A search could find another of that name. */
export const windowsProgram = (place: string, environment: Environment = process.env): string =>
  path.win32.join(environment["SystemRoot"] || "C:\\Windows", "System32", place);

export const powershellProgram = (environment?: Environment): string =>
  windowsProgram("WindowsPowerShell/v1.0/powershell.exe", environment);

/** Git brings another `tar`, which takes the letter of a drive for the name of a computer. */
export const tarProgram = () => (process.platform === "win32" ? windowsProgram("tar.exe") : "tar");

function pathEntries(environment: Environment): string[] {
  const isWindows = process.platform === "win32";
  const name = isWindows ? Object.keys(environment).find((key) => key.toUpperCase() === "PATH") : "PATH";
  const entries = (name && environment[name])?.split(path.delimiter) ?? [];
  // Windows' own programs are found there whatever the PATH says, which many an installer has spoilt.
  if (isWindows) entries.push(windowsProgram("."));
  return entries.filter((entry) => path.isAbsolute(entry));
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    // Programs from Windows' Store are aliases there, which run but cannot be followed.
    return process.platform === "win32" ? !lstatSync(file).isDirectory() : statSync(file).isFile();
  } catch {
    return false;
  }
}
