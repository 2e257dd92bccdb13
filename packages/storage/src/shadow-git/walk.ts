/** Finds the files of a root. It waits for the disk and seldom lets go, so it belongs in the repository's thread. */
import { lstatSync, type Stats } from "node:fs";
import { sep } from "node:path";
import { setImmediate as letOthersIn } from "node:timers/promises";
import { errorCode, onDisk, readFolderSync, type FolderEntry } from "../files";

export interface ShadowWalkLimits {
  maxEntries: number;
  maxFileBytes: number;
  maxTotalBytes: number;
}

export const DEFAULT_LIMITS: ShadowWalkLimits = {
  maxEntries: 200_000,
  maxFileBytes: 50 * 1024 ** 2,
  maxTotalBytes: 1024 ** 3,
};

interface ShadowWalkOptions {
  limits: ShadowWalkLimits;
  isExcluded(path: string): boolean;
  /** Asked before a look at a file, which it can save. */
  isAsKnown(path: string): boolean;
}

export interface ShadowWalk {
  /** All that were entered. */
  folders: Set<string>;
  /** Repositories, and what programs can make anew. */
  leftOut: string[];
  /** Where there may be files that were not found: folders that cannot be read, or "" when a limit ended the walk. */
  blind: string[];
}

const LONGEST_BREATH_MS = 50;

/** Only what is never written by hand: "build" or "dist" may well be. */
const CACHE_NAMES = new Set(
  `node_modules __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .gradle .next .nuxt .turbo .parcel-cache
   .pnpm-store`.split(/\s+/),
);
const OTHER_IGNORED_NAMES = new Set([".riziro", ".ds_store", "thumbs.db"]);

/** What they hold is no file that a person writes, and cannot be made anew: whoever takes a turn back is told of them. */
const REPOSITORY_NAMES = new Set([".git", ".hg", ".svn", ".jj"]);
export const isRepositoryName = (name: string) => REPOSITORY_NAMES.has(name.toLowerCase());
export const isIgnoredName = (name: string) =>
  [CACHE_NAMES, REPOSITORY_NAMES, OTHER_IGNORED_NAMES].some((names) => names.has(name.toLowerCase()));

/** A folder that programs make anew when it is gone: a cache, packages, or a Python environment. */
export const isMadeAnew = (name: string, entries: readonly { name: string }[]) =>
  CACHE_NAMES.has(name.toLowerCase()) || isMadeByProgram(entries);

/** Why the content of such a thing is not captured. */
export function skipReasonOf(stats: Stats, { maxFileBytes }: ShadowWalkLimits): string | undefined {
  if (!stats.isFile()) return stats.isSymbolicLink() ? "symlink" : "not-regular-file";
  return stats.size > maxFileBytes ? "file-too-large" : undefined;
}

export function rootStatusOf(rootPath: string): "ok" | "missing" | "unreadable" | "not-directory" {
  try {
    return lstatSync(rootPath).isDirectory() ? "ok" : "not-directory";
  } catch (error) {
    return isAbsence(error) ? "missing" : "unreadable";
  }
}

export const isAbsence = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");

/**
 * Tells `visit` of all that is no folder and not as known, and of repositories. Links are never followed. Paths are
 * relative, with "/".
 */
export async function walkShadowRoot(
  rootPath: string,
  { limits, isExcluded, isAsKnown }: ShadowWalkOptions,
  visit: (path: string, stats: Stats) => void,
): Promise<ShadowWalk> {
  const walk: ShadowWalk = { folders: new Set(), leftOut: [], blind: [] };
  const base = rootPath + sep;
  const waiting = [""];
  let entryCount = 0;
  const breathe = createBreather();

  function attempt<Value>(path: string, read: (absolutePath: string) => Value): Value | undefined {
    try {
      return read(base + path);
    } catch (error) {
      if (!isAbsence(error)) walk.blind.push(path);
      return undefined;
    }
  }

  for (let folder; (folder = waiting.pop()) !== undefined;) {
    await breathe();
    const entries = attempt(folder, readFolderSync);
    if (!entries) continue;
    if (folder && isBareRepository(entries)) attempt(folder, (absolutePath) => visit(folder, statsOf(absolutePath)));
    if (folder && (isMadeByProgram(entries) || isBareRepository(entries))) {
      walk.leftOut.push(folder);
      continue;
    }
    walk.folders.add(folder);
    const inner: string[] = [];
    for (const entry of entries) {
      if (++entryCount > limits.maxEntries) return { ...walk, blind: [""] };
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (isExcluded(path)) continue;
      if (isIgnoredName(entry.name)) {
        if (isRepositoryName(entry.name)) attempt(path, (absolutePath) => visit(path, statsOf(absolutePath)));
        continue;
      }
      if (entry.isFile() && isAsKnown(path)) continue;
      const stats = entry.isDirectory() ? undefined : attempt(path, statsOf);
      if (entry.isDirectory() || stats?.isDirectory()) inner.push(path);
      else if (stats) visit(path, stats);
    }
    while (inner.length > 0) waiting.push(inner.pop()!);
  }
  // A disk that has been unplugged meanwhile still has its files.
  if (rootStatusOf(rootPath) !== "ok") walk.blind.push("");
  return walk;
}

/** A file that is about to be written is looked at in between, however long the work takes. */
export function createBreather(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < LONGEST_BREATH_MS) return undefined;
    return letOthersIn().then(() => void (since = performance.now()));
  };
}

const statsOf = (path: string) => lstatSync(onDisk(path));

const has = (entries: readonly { name: string }[], wanted: string) => entries.some(({ name }) => name === wanted);

/** A cache, or a Python environment. */
const isMadeByProgram = (entries: readonly { name: string }[]) =>
  has(entries, "CACHEDIR.TAG") || has(entries, "pyvenv.cfg");

/** The inside of a repository that is not called ".git". */
const isBareRepository = (entries: readonly FolderEntry[]) =>
  ["HEAD", "objects", "refs"].every((name) => has(entries, name));
