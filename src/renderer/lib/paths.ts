/** Paths of the host's system, which may be another than the page thinks. */
import { legiblePath } from "./display-path";

export const lastPartOf = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;
/** For people to read. */
export const legibleName = (path: string) => legiblePath(lastPartOf(path));
/**
 * The names of several files side by side. Those of one name have as many of their folders in front as tell them apart.
 */
export function namesApart(paths: readonly string[]): ReadonlyMap<string, string> {
  const names = new Map<string, string>();
  const all = [...new Set(paths)].map((path) => ({ path, steps: path.split(/[\\/]/).filter(Boolean) }));
  for (const alike of Map.groupBy(all, ({ steps }) => steps.at(-1)).values()) {
    const [{ steps: first }] = alike as [(typeof all)[number]];
    const isShared = (step: string, place: number) =>
      alike.every(({ steps }) => steps.length > place + 1 && steps[place] === step);
    const shared = first.findIndex((step, place) => !isShared(step, place));
    let left = alike.map(({ path, steps }) => ({ path, steps: steps.slice(shared) }));
    for (let count = 1; left.length > 0; count++) {
      const groups = Map.groupBy(left, ({ steps }) => steps.slice(-count).join("/"));
      left = [...groups].flatMap(([name, group]) => {
        for (const { path } of group) names.set(path, legiblePath(name || path));
        return group.length > 1 ? group.filter(({ steps }) => steps.length > count) : [];
      });
    }
  }
  return names;
}
export const parentOf = (path: string) => path.replace(/[\\/]?[^\\/]*$/, "");

export function joinPath(root: string, path: string): string {
  if (/^([a-z]:)?[\\/]/i.test(path)) return path;
  const separator = root.includes("\\") && !root.includes("/") ? "\\" : "/";
  return root.replace(/[\\/]+$/, "") + separator + path;
}

/** A folder ends with a separator, so that it is known for one wherever it is named. */
export const asFolder = (path: string) => joinPath(path, "");
export const isAsFolder = (path: string) => /[\\/]$/.test(path);

/** Undefined for what does not lie below the folder. */
export const pathBelow = (folder: string, path: string) =>
  path.startsWith(folder) && /^[\\/]./.test(path.slice(folder.length)) ? path.slice(folder.length + 1) : undefined;

/** Windows takes either slash: the system names a file with one, git and models with the other. */
export const withSystemSlashes = (path: string) => (/^[a-z]:[\\/]/i.test(path) ? path.replaceAll("/", "\\") : path);

export interface PathMove {
  from: string;
  to: string;
}

/** Where a path leads now. What lies in a folder moves with it, and all else stays. */
export function afterMove({ from, to }: PathMove, path: string): string {
  const [before, own] = [withSystemSlashes(from), withSystemSlashes(path)];
  const below = pathBelow(before, own);
  if (isAsFolder(own) && own.slice(0, -1) === before) return asFolder(to);
  return own === before ? to : below === undefined ? path : joinPath(to, below);
}

/** Nearest first. */
export function ancestorsOf(path: string): string[] {
  const parent = parentOf(path);
  return parent ? [parent, ...ancestorsOf(parent)] : [];
}

/** An agent's notes to itself are no work for the person to look at. */
export const isAgentNote = (path: string): boolean => /(^|[\\/])\.context[\\/]/.test(path);
