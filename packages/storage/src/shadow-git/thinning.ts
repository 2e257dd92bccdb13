/** Every look stores each changed file whole, so a repository grows without end unless what is old is let go. */
import { readFileSync } from "node:fs";
import { atomicWriteFileSync } from "../files";
import type { ShadowPaths } from "./layout";
import { isObjectId, type ObjectStore } from "./object-store";
import { allStepsOf } from "./planned-file";
import type { TurnAttribution } from "./records";

export const THINNING = {
  /** By so much a repository may grow between two thinnings. */
  growthBytes: 2 * 1024 ** 3,
  /** Of the contents that turns need to be taken back. */
  keptBytes: 1024 ** 3,
};

export async function isDueForThinning(store: ObjectStore, paths: ShadowPaths, limits: typeof THINNING) {
  return (await store.bytes()) > bytesLastTime(paths) + limits.growthBytes;
}

/** `records` oldest first. The last capture stays, and what the newest turns need. Only while no turn runs. */
export async function thinOut(
  store: ObjectStore,
  paths: ShadowPaths,
  records: readonly TurnAttribution[],
  limits: typeof THINNING,
): Promise<void> {
  const steps = records.toReversed().flatMap(({ changes }) => changes.flatMap(allStepsOf));
  const needed = new Set(steps.flatMap(({ before, after }) => [before?.sha, after?.sha]).filter(isObjectId));
  let room = limits.keptBytes;
  const kept = [...(await store.sizesOf([...needed]))].filter(([, size]) => (room -= size) >= 0);
  await store.keepOnly(kept.map(([sha]) => sha));
  atomicWriteFileSync(paths.thinnedPath, String(await store.bytes()));
}

function bytesLastTime({ thinnedPath }: ShadowPaths): number {
  try {
    return Number(readFileSync(thinnedPath, "utf8")) || 0;
  } catch {
    return 0;
  }
}
