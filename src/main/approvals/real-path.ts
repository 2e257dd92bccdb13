/** Where a path really leads, and which files a pattern stands for. */
import { readdir, readlink, realpath } from "node:fs/promises";
import { dirname, isAbsolute, join, parse, sep } from "node:path";

const isWindows = process.platform === "win32";
const separator = isWindows ? /[\\/]/ : "/";
const MAX_LINKS = 40;
const MAX_MATCHES = 5000;

/** Most desktops' disks do not tell capitals from small letters. */
const folded = (path: string) => (process.platform === "linux" ? path : path.toLowerCase());

/** Also true for the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  return folded(path + sep).startsWith(folded(folder.endsWith(sep) ? folder : folder + sep));
}

/** Without tidying: behind a link, ".." is the parent of where the link leads. */
export function joinAsWritten(folder: string, path: string): string {
  // Git Bash and WSL have names of their own for drives.
  const native = isWindows ? path.replace(/^(?:\/mnt)?\/([a-z])(?:\/|$)/i, "$1:/") : path;
  return isAbsolute(native) ? native : folder + sep + native;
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

/** As a shell would write them, and rather too many than too few. Undefined when they are beyond counting. */
export async function matchesOf(pattern: string, folder: string): Promise<string[] | undefined> {
  let found = [""];
  const segments = pattern.split("/");
  for (const [index, segment] of segments.entries()) {
    const end = index < segments.length - 1 ? "/" : "";
    const next: string[] = [];
    for (const start of found) {
      const names = /[*?[]/.test(segment) ? await namesLike(segment, joinAsWritten(folder, start)) : [segment];
      for (const name of names) next.push(start + name + end);
      if (next.length > MAX_MATCHES) return undefined;
    }
    found = next;
  }
  return found;
}

async function namesLike(segment: string, folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => undefined);
  // Only its fixed beginning and end are compared: no shell matches more than that.
  const beginning = folded(/^[^*?[]*/.exec(segment)![0]);
  const end = folded(segment.slice(Math.max(...[..."*?[]"].map((sign) => segment.lastIndexOf(sign))) + 1));
  return (names ? [".", "..", ...names] : []).filter(
    (name) =>
      folded(name).startsWith(beginning) &&
      folded(name).endsWith(end) &&
      (!name.startsWith(".") || /^[.[]/.test(segment)),
  );
}
