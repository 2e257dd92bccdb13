/**
 * An installed release is a folder with versions side by side, a starter that stays where it is, and a small file that
 * says which version runs. A new one first runs on trial: until it has shown its window, the one before is what the next
 * start begins with.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { newerFirst } from "@riziro/shared/releases";
import { atomicWriteFileSync } from "../files";

export { linkOrCopy, linkTree } from "./link-tree";

export interface VersionChoice {
  current: string;
  /** What ran before it, and still can. */
  previous?: string;
  /** The next start tries it. */
  next?: string;
  /** It was tried and has not shown its window. */
  failed?: string;
  /** Nobody offers it again by themselves: the person went back from it, or knows that it failed. */
  left?: string;
}

export interface Installation {
  readonly folder: string;
  /** What the system starts, whichever version runs. */
  readonly starter: string;
  folderOf(version: string): string;
  choice(): VersionChoice;
  choose(choice: VersionChoice): void;
}

export const STARTER_NAME = process.platform === "win32" ? "riziro.cmd" : "riziro";

export function openInstallation(folder: string): Installation {
  const file = join(folder, "version.json");
  const versions = join(folder, "versions");
  return {
    folder,
    starter: join(folder, STARTER_NAME),
    folderOf: (version) => join(versions, version),
    choice() {
      try {
        const choice = JSON.parse(readFileSync(file, "utf8")) as VersionChoice;
        if (typeof choice.current === "string") return choice;
      } catch {
        // Whatever happened to it: there is a version that can run.
      }
      const [current] = installedVersions(versions).sort(newerFirst);
      if (!current) throw new Error(`没有可以启动的版本：${versions}`);
      return { current };
    },
    choose: (choice) => atomicWriteFileSync(file, `${JSON.stringify(choice)}\n`, 0o644),
  };
}

/** The installation that a program belongs to, by the folder of its build. Undefined when it runs from its sources. */
export function installationOf(builtDirectory: string): Installation | undefined {
  const version = dirname(builtDirectory);
  return existsSync(join(version, "release.json")) ? openInstallation(join(version, "../..")) : undefined;
}

/** Those that are still being unpacked have a dot in front. */
const installedVersions = (folder: string) => readdirSync(folder).filter((name) => /^\d/.test(name));

/** Before it runs, so that the one before begins again whatever comes between. */
export const onTrial = ({ current, previous }: VersionChoice, version: string): VersionChoice => ({
  current,
  ...(previous && { previous }),
  failed: version,
});

/** It has shown its window. */
export const proven = ({ current }: VersionChoice, version: string): VersionChoice => ({
  current: version,
  previous: current,
});
