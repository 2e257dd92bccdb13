/**
 * The data of a root belongs to one process at a time. While that is another one it is away: it can be read here, and
 * everything that would store something in it refuses by itself, so that no feature has to ask first.
 */

/** By root: why nothing can be stored at a path in it now, if so. */
const rules = new Map<string, (path: string) => string | undefined>();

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
