/** Turns a path as a person or a model wrote it into an absolute one. Whether that is in reach, the caller asks. */
import { access, readdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { isWithin } from "@riziro/storage/files";
import { expandHomeDirectory, withDriveLetter } from "@riziro/shared/paths";
import { normalizeFileAccess, type Reach } from "./reach";
import { SKIPPED_FOLDERS } from "./skipped-names";

export type PathFinder = (given: unknown, onBehalf?: unknown) => Promise<string | undefined>;

/** How deep a file is looked for by its name; less when the caller is in a hurry. */
const DEPTH = { thorough: 8, quick: 3 };

export const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

export function createPathFinder(homeDir: string, reach: Pick<Reach, "foldersInReach">): PathFinder {
  /** The first place that exists, else the first that it could be. Undefined for what is no path or has no base. */
  return async (given, onBehalf) => {
    if (typeof given !== "string" || given === "" || given.includes("\0")) return undefined;
    const path = withDriveLetter(expandHomeDirectory(given, homeDir), process.platform);
    if (isAbsolute(path)) return resolve(path);
    const { sessionId, candidateBasePaths = [] } = normalizeFileAccess(onBehalf);
    const bases = [...candidateBasePaths, ...(sessionId ? reach.foldersInReach(sessionId) : [])];
    const places = [
      ...bases.map((base) => resolve(base, path)),
      // "docs/a.md" may begin with the name of the folder itself, where nothing in it has that name too.
      ...bases.flatMap((base) => (basename(base) === path.split(/[\\/]/)[0] ? resolve(dirname(base), path) : [])),
    ];
    for (const place of [...places, join(homeDir, path)]) {
      if (await isThere(place)) return place;
    }
    return bases[0] && resolve(bases[0], path);
  };
}

/**
 * For looking at a file that is not where the text says: the first of its name in the session's folders, in those that
 * the page has named, and then in all workspaces, as far as the page may show it. To change or start another file than
 * the named one would be wrong.
 */
export function createMovedFileFinder(
  find: PathFinder,
  reach: Pick<Reach, "foldersInReach" | "workspaceFolders" | "shownPath">,
): PathFinder {
  return async (given, onBehalf) => {
    const meant = await find(given, onBehalf);
    const { sessionId, candidateBasePaths = [], preflight } = normalizeFileAccess(onBehalf);
    const isQuick = preflight === true;
    if (meant === undefined || (await isThere(meant)) || (isQuick && isAbsolute(String(given)))) return meant;
    const nearby = [...candidateBasePaths, ...(sessionId ? reach.foldersInReach(sessionId) : [])];
    // A file that is gone from the session's own folders was deleted, and another project's README is no other place of it.
    const isGone = isAbsolute(String(given)) && nearby.some((folder) => isWithin(folder, meant));
    for (const folder of isQuick || isGone ? nearby : new Set([...nearby, ...reach.workspaceFolders()])) {
      const root = await reach.shownPath(folder);
      const found = root && (await findFileByName(root, basename(meant), isQuick ? DEPTH.quick : DEPTH.thorough));
      if (found && (await reach.shownPath(found))) return found;
    }
    return meant;
  };
}

const MOST_FOLDERS = 500;
const isSearched = (name: string) => !name.startsWith(".") && !SKIPPED_FOLDERS.has(name) && name !== "target";

/**
 * The first regular file with exactly this name, a folder's own files before those of its folders. Links are neither
 * taken nor followed, and only so many folders are read that no disk is walked for one question.
 */
export async function findFileByName(root: string, name: string, maxDepth: number): Promise<string | undefined> {
  let descents = 0;
  async function search(folder: string, depth: number): Promise<string | undefined> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    if (entries.some((entry) => entry.name === name && entry.isFile())) return join(folder, name);
    if (depth === maxDepth) return undefined;
    for (const entry of entries) {
      if (!entry.isDirectory() || !isSearched(entry.name)) continue;
      if (++descents > MOST_FOLDERS) return undefined;
      const found = await search(join(folder, entry.name), depth + 1);
      if (found) return found;
    }
    return undefined;
  }
  return search(root, 0);
}
