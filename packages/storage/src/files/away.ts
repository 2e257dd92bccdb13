/**
 * The data of a root belongs to one process at a time. While that is another one it is away: it can be read here, and
 * everything that would store something in it refuses by itself, so that no feature has to ask first.
 */

import { sep } from "node:path";

/** By root: why nothing can be stored at a path in it now, if so. */
const rules = new Map<string, (path: string) => string | undefined>();

/** By root, how often it was given to somebody else. */
const handovers = new Map<string, number>();

/** Somebody else may have the root from now on. */
export const handOver = (root: string) => void handovers.set(root, (handovers.get(root) ?? 0) + 1);

/** What waits since an earlier count to be written at this path is outdated: others have had it meanwhile. */
export const handoversOf = (path: string): number =>
  [...handovers].reduce((sum, [root, count]) => (path.startsWith(root + sep) ? sum + count : sum), 0);

/** Holds for all that lies in the root, until somebody says otherwise. */
export function refuseIn(root: string, whyAway: (path: string) => string | undefined): void {
  rules.set(root, whyAway);
}

class DataAway extends Error {}

function whyAway(path: string): string | undefined {
  for (const why of rules.values()) {
    const reason = why(path);
    if (reason) return reason;
  }
  return undefined;
}

/** For what can be left out then, such as repairs. What has to be done is simply tried. */
export const isAway = (path: string): boolean => whyAway(path) !== undefined;

/** For work that must not even begin. */
export function assertHere(path: string): void {
  const reason = whyAway(path);
  if (reason) throw new DataAway(reason);
}
