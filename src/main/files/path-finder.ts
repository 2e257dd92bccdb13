/** Turns a path as a person or a model wrote it into an absolute one. Whether that is in reach, the caller asks. */
import { access } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { normalizeFileAccess, type Reach } from "./reach";

export type PathFinder = ReturnType<typeof createPathFinder>;

export const expandHomeDirectory = (path: string, homeDir: string) =>
  /^~([\\/]|$)/.test(path) ? join(homeDir, path.slice(1)) : path;

export const isThere = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

export function createPathFinder(homeDir: string, reach: Pick<Reach, "foldersInReach">) {
  /** The first place that exists, else the first that it could be. Undefined for what is no path or has no base. */
  return async (given: unknown, onBehalf?: unknown): Promise<string | undefined> => {
    if (typeof given !== "string" || given === "" || given.includes("\0")) return undefined;
    const path = expandHomeDirectory(given, homeDir);
    if (isAbsolute(path)) return resolve(path);
    const { sessionId, candidateBasePaths = [] } = normalizeFileAccess(onBehalf);
    const bases = [...candidateBasePaths, ...(sessionId ? reach.foldersInReach(sessionId) : [])];
    const places = [
      ...bases.map((base) => resolve(base, path)),
      // "docs/a.md" may begin with the name of the folder itself.
      ...bases.flatMap((base) => (basename(base) === path.split("/")[0] ? resolve(dirname(base), path) : [])),
    ];
    for (const place of places) {
      if (await isThere(place)) return place;
    }
    return places[0];
  };
}
