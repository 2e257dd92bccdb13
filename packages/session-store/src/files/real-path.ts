/** Where a path really leads, and whether it lies in a folder. */
import { readlink, realpath } from "node:fs/promises";
import { dirname, join, parse, sep } from "node:path";

const isWindows = process.platform === "win32";
const separator = isWindows ? /[\\/]/ : "/";
const MAX_LINKS = 40;

/** Most desktops' disks do not tell capitals from small letters. */
export const folded = (path: string) => (process.platform === "linux" ? path : path.toLowerCase());

/** Also true for the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  return folded(path + sep).startsWith(folded(folder.endsWith(sep) ? folder : folder + sep));
}

/** Below it, links lead elsewhere for every process that asks, and the environments of others can be read. */
export const isOfProcess = (path: string) => /^\/proc\/(\d+|self|thread-self)(\/|$)/.test(path);

/** Follows links one by one, also those that lead to nothing yet: a write would create their goal. */
export async function realPathOf(absolute: string): Promise<string> {
  let current = parse(absolute).root;
  const steps = absolute.slice(current.length).split(separator);
  let links = 0;
  for (let step = steps.shift(); step !== undefined; step = steps.shift()) {
    const next = step === ".." ? dirname(current) : join(current, step);
    if (isOfProcess(next)) return next;
    const goal = links < MAX_LINKS ? await readlink(next).catch(() => undefined) : undefined;
    if (goal === undefined) {
      // Windows has short second names for files.
      current = isWindows ? await realpath(next).catch(() => next) : next;
      continue;
    }
    links++;
    const { root } = parse(goal);
    if (root) current = root;
    steps.unshift(...goal.slice(root.length).split(separator));
  }
  return current;
}
