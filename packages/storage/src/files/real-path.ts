/** Where a path really leads, and whether it lies in a folder. */
import { readlink } from "node:fs/promises";
import { dirname, join, parse, sep } from "node:path";
import { realpath } from "./drive-path";
import { createFolderReader } from "./folder-reader";
import { folded } from "./spelling";

const isWindows = process.platform === "win32";
const separator = isWindows ? /[\\/]/ : "/";
const MAX_LINKS = 40;

/** Also true for the folder itself. */
export function isWithin(folder: string, path: string): boolean {
  return folded(path + sep).startsWith(folded(folder.endsWith(sep) ? folder : folder + sep));
}

const namesIn = (path: string) => path.split(sep).filter(Boolean);

/** The names that lead from the folder to what is within it. In another spelling, `relative` would take it for another folder. */
export const stepsWithin = (folder: string, path: string) => namesIn(path).slice(namesIn(folder).length);

/**
 * Below `/proc`, links lead elsewhere for every process that asks, and the environments of others can be read. On Windows
 * only git's shell sees it, so there a pattern stays one. Below `/.vol`, macOS finds every file by its number.
 */
export const leadsAnywhere = (path: string) =>
  /^(\/proc\/(\d+|self|thread-self)|\/\.vol|[a-z]:\\proc\\(\d+|self|[^\\]*[*?[][^\\]*))([\\/]|$)/i.test(path);

/** Here macOS has once more all that a person has, without a link from one place to the other. */
export const DATA_VOLUME = "/System/Volumes/Data";
const placesOnDataVolume =
  /^(\/System\/Volumes\/Data)+(?=$|\/(Users|private|Applications|Library|Volumes|opt|usr\/local|cores)(\/|$))/i;

/** @internal Exported for its tests. */
export const offDataVolume = (path: string, platform = process.platform): string =>
  platform === "darwin" ? path.replace(placesOnDataVolume, "") || "/" : path;

type LinkAt = (path: string) => Promise<string | undefined>;
const linkAt: LinkAt = (path) => readlink(path).catch(() => undefined);

/** Follows links one by one, also those that lead to nothing yet: a write would create their goal. */
export const realPathOf = (absolute: string): Promise<string> => follow(absolute, linkAt);

/** Of some that begin alike: every step is looked at once. */
export function realPathsOfFew(paths: readonly string[]): Promise<string[]> {
  const links = new Map<string, Promise<string | undefined>>();
  function linkAtOnce(path: string) {
    const link = links.get(path) ?? linkAt(path);
    links.set(path, link);
    return link;
  }
  return Promise.all(paths.map((path) => follow(path, linkAtOnce)));
}

/** Of many that lie together. Each folder is read once, instead of a look at every step of every path. */
export function realPathsOf(paths: readonly string[]): Promise<string[]> {
  const folders = createFolderReader();
  return Promise.all(
    paths.map((path) =>
      follow(path, async (step) => {
        const entries = await folders.entriesLike(step).catch(() => undefined);
        return !entries || entries.some((entry) => entry.isSymbolicLink()) ? linkAt(step) : undefined;
      }),
    ),
  );
}

async function follow(absolute: string, linkAt: LinkAt): Promise<string> {
  let current = parse(absolute).root;
  const steps = absolute.slice(current.length).split(separator);
  let links = 0;
  for (let step = steps.shift(); step !== undefined; step = steps.shift()) {
    const next = step === ".." ? dirname(current) : join(current, step);
    if (leadsAnywhere(next)) return next;
    const goal = links < MAX_LINKS ? await linkAt(next) : undefined;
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
  return offDataVolume(current);
}
