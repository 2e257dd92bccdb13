/**
 * An installed release is a folder with versions side by side, a starter that stays where it is, and a small file that
 * says which version runs. A new one first runs on trial: until it has shown its window, the one before is what the next
 * start begins with. The starter is never replaced, so what it reads and hears stays as it is.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { compareVersions, newerFirst } from "@riziro/shared/releases";
import { atomicWriteFileSync } from "../files";

export { linkOrCopy, linkTree } from "./link-tree";
export { isOnTrial, tellStarter, type TrialNews } from "./trial";

export interface VersionChoice {
  current: string;
  /** What ran before it, and still can. */
  previous?: string;
  /** The next start tries it. */
  next?: string;
  /** The next one was closed before anybody could see it; that happens once. */
  isLastTry?: boolean;
  /** The version that was tried and has not shown its window. */
  failed?: string;
  /** Nobody offers it again by themselves: the person went back from it, or knows that it failed. */
  left?: string;
}

export interface Installation {
  readonly folder: string;
  /** What a person starts, whichever version runs. */
  readonly starter: string;
  /** The starter for the system: a program with its arguments, which takes those of a link or a file behind them. */
  readonly startCommand: readonly string[];
  folderOf(version: string): string;
  choice(): VersionChoice;
  choose(choice: VersionChoice): void;
}

const isWindows = process.platform === "win32";
export const STARTER_NAME = isWindows ? "riziro.cmd" : "riziro";
/** Node.js once more, for Windows, which gives it no console. No command interpreter reads what it is started with. */
export const WINDOWLESS_PROGRAM = "riziro.exe";

export function openInstallation(folder: string): Installation {
  const file = join(folder, "version.json");
  const versions = join(folder, "versions");
  const starter = join(folder, STARTER_NAME);
  return {
    folder,
    starter,
    startCommand: isWindows ? [join(folder, "bin", WINDOWLESS_PROGRAM), join(folder, "starter.mjs")] : [starter],
    folderOf: (version) => join(versions, version),
    choice() {
      const read = readChoice(file);
      const installed = installedVersions(versions).sort(newerFirst);
      // Whatever happened to the file: there is a version that can run.
      const current = read?.current ?? installed[0];
      if (!current) throw new Error(`没有可以启动的版本：${versions}`);
      // Who unpacks a newer archive over the folder has a way back too.
      const previous = read?.previous ?? installed.find((version) => compareVersions(version, current) < 0);
      return { ...read, current, ...(previous && { previous }) };
    },
    choose: (choice) => atomicWriteFileSync(file, `${JSON.stringify(choice)}\n`, 0o644),
  };
}

function readChoice(file: string): VersionChoice | undefined {
  try {
    const choice = JSON.parse(readFileSync(file, "utf8")) as VersionChoice;
    return typeof choice.current === "string" ? choice : undefined;
  } catch {
    return undefined;
  }
}

/** The installation that a program belongs to, by the folder of its build. Undefined when it runs from its sources. */
export function installationOf(builtDirectory: string): Installation | undefined {
  const version = dirname(builtDirectory);
  return existsSync(join(version, "release.json")) ? openInstallation(join(version, "../..")) : undefined;
}

/** Systems put files of their own beside them. */
const installedVersions = (folder: string) => readdirSync(folder).filter((name) => /^\d/.test(name));

const withPrevious = ({ current, previous }: VersionChoice): VersionChoice => ({
  current,
  ...(previous && { previous }),
});

/** The person wants it. */
export const toTry = (choice: VersionChoice, next: string): VersionChoice => ({ ...withPrevious(choice), next });

/** As soon as it has the data folder to itself, so that the one before begins again whatever comes between. */
export const onTrial = (choice: VersionChoice, version: string): VersionChoice => ({
  ...withPrevious(choice),
  failed: version,
});

/** The version has shown its window. */
export const proven = ({ current }: VersionChoice, version: string): VersionChoice => ({
  current: version,
  previous: current,
});

/** The person wants the one before, maybe while the new one is still on trial. */
export function wayBack(choice: VersionChoice): VersionChoice | undefined {
  const { current, previous, failed } = choice;
  if (failed) return { ...withPrevious(choice), left: failed };
  return previous ? { current: previous, previous: current, left: current } : undefined;
}
