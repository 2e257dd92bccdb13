/** Paths of the host's system, which may be another than the page thinks. */
import { legiblePath } from "./display-path";

export const lastPartOf = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;
/** For people to read. */
export const nameOf = (path: string) => legiblePath(lastPartOf(path));
export const parentOf = (path: string) => path.replace(/[\\/]?[^\\/]*$/, "");

export function joinPath(root: string, path: string): string {
  if (/^([a-z]:)?[\\/]/i.test(path)) return path;
  const separator = root.includes("\\") && !root.includes("/") ? "\\" : "/";
  return root.replace(/[\\/]+$/, "") + separator + path;
}

/** So that it is known for one wherever it is named. */
export const asFolder = (path: string) => joinPath(path, "");
export const isAsFolder = (path: string) => /[\\/]$/.test(path);

/** Undefined for what does not lie below the folder. */
export const pathBelow = (folder: string, path: string) =>
  path.startsWith(folder) && /^[\\/]./.test(path.slice(folder.length)) ? path.slice(folder.length + 1) : undefined;

export interface PathMove {
  from: string;
  to: string;
}

/** Where a path leads now. What lies in a folder moves with it, and all else stays. */
export function afterMove({ from, to }: PathMove, path: string): string {
  const below = pathBelow(from, path);
  if (isAsFolder(path) && path.slice(0, -1) === from) return asFolder(to);
  return path === from ? to : below === undefined ? path : joinPath(to, below);
}

/** Nearest first. */
export function ancestorsOf(path: string): string[] {
  const parent = parentOf(path);
  return parent ? [parent, ...ancestorsOf(parent)] : [];
}

/** An agent's notes to itself are no work for the person to look at. */
export const isAgentNote = (path: string): boolean => /(^|[\\/])\.context[\\/]/.test(path);
