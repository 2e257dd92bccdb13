/** What a command has copied in from outside the roots. The original can go later, and the copy is then the only one. */
import { lstatSync, type Stats } from "node:fs";
import { join } from "node:path";
import { onDisk } from "../files";
import { blobIdOf } from "./object-store";
import type { SeenChange } from "./records";
import { readContent } from "./read-content";
import type { ShadowWalkLimits } from "./walk";
import { DISK_TICK_MS, shaOf } from "./writing-calls";

/** Nobody goes through more by name, and a command that makes more has rather built them. */
const MOST_FILES = 1000;

/**
 * For each change the file that holds the same, at one of the places that the command names or below it. What is younger
 * than the turn is mostly the agent's own.
 */
export function originsOf(
  changes: readonly SeenChange[],
  places: readonly string[],
  { begunAt, limits }: { begunAt: number; limits: ShadowWalkLimits },
): (string | undefined)[] {
  const found = places.map((place) => ({ place, isFolder: statsAt(place)?.isDirectory() }));
  return changes.slice(0, MOST_FILES).map(({ path, after, size }) => {
    const steps = path.split("/");
    const names = steps.map((_, index) => steps.slice(index).join("/"));
    const candidates = found.flatMap(({ place, isFolder }) =>
      isFolder ? names.map((name) => join(place, name)) : place,
    );
    return candidates.find((candidate) => {
      const stats = statsAt(candidate);
      if (!stats?.isFile() || stats.size === 0 || stats.size !== size) return false;
      if (stats.birthtimeMs > begunAt + DISK_TICK_MS) return false;
      const bytes = readContent(candidate, stats, limits)?.bytes;
      return bytes !== undefined && blobIdOf(bytes) === shaOf(after);
    });
  });
}

function statsAt(path: string): Stats | undefined {
  try {
    return lstatSync(onDisk(path));
  } catch {
    return undefined;
  }
}
