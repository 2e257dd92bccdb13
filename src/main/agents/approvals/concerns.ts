/** Why a person should look at a call, as far as the places that it names tell. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { readPlainFile, realPathOf } from "@riziro/storage/files";
import { valuesIn, type PathUse, type Reach, type Rewriting } from "@riziro/shared/permissions";
import { holdsKey, isSecretFile } from "@riziro/shared/secrets";
import type { Exposure, ProtectedPaths } from "./protected-paths";
import { matchesOf } from "./real-path";
import type { CallFacts } from "./verdict";

type Concern = CallFacts["concern"];

/**
 * Whether they name a file with a key in it, also by a pattern, and through a link that the project brings along. What is
 * shown as it stands tells by itself, so only files for keys count then.
 */
export async function nameKeysOfProject(
  uses: readonly (Pick<PathUse, "path" | "isPattern"> & { reach?: Reach })[],
  folders: Iterable<string>,
  paths: ProtectedPaths,
  rewriting?: Rewriting,
): Promise<boolean> {
  for (const folder of folders) {
    for (const { path, isPattern, reach } of uses) {
      for (const place of paths.placesOf(path, folder)) {
        const files = (isPattern && (await matchesOf(place, folder))) || [place];
        for (const file of files) {
          const real = await realPathOf(file);
          if ((isSecretFile(file) || isSecretFile(real)) && (await mayHoldKey(real))) return true;
          if (rewriting && (await holdsKeyInside(real))) return true;
          if (rewriting === "all" && /tree/.test(reach ?? "") && (await holdsKeyBelow(real))) return true;
        }
      }
    }
  }
  return false;
}

const LARGEST_READ = 500_000;

/** Many such files only say on which port something listens. One that comes later, or is no text, may hold anything. */
const mayHoldKey = (file: string): Promise<boolean> =>
  readPlainFile(file, LARGEST_READ).then(
    (bytes) =>
      bytes.includes(0) || /^\s*(machine|login|password)\s/im.test(bytes.toString()) || holdsKey(bytes.toString()),
    () => true,
  );

/** Of a file that can be anything. Nobody keeps keys in larger ones. */
const holdsKeyInside = (file: string): Promise<boolean> =>
  readPlainFile(file, LARGEST_READ).then(
    (bytes) => holdsKey(bytes.toString()),
    () => false,
  );

const MOST_FILES = 2000;

async function holdsKeyBelow(start: string): Promise<boolean> {
  const folders = [start];
  let count = 0;
  for (const folder of folders) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (/^(\.git|node_modules)$/.test(entry.name)) continue;
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (++count > MOST_FILES || (await holdsKeyInside(join(folder, entry.name)))) return true;
    }
  }
  return false;
}

export const concernOf = (exposure: Exposure) => (exposure === "none" ? undefined : exposure);

export async function firstExposure(uses: readonly PathUse[], folders: Iterable<string>, paths: ProtectedPaths) {
  for (const folder of folders) {
    const exposures = await Promise.all(uses.map((use) => paths.exposureOf(use, folder)));
    const found = (["secret", "unknown"] as const).find((exposure) => exposures.includes(exposure));
    if (found) return found;
  }
  return "none";
}

export async function concernOfChange(uses: readonly PathUse[], cwd: string, paths: ProtectedPaths): Promise<Concern> {
  const exposure = await firstExposure(uses, [cwd], paths);
  if (exposure !== "none") return exposure;
  for (const { path, isPattern } of uses) {
    for (const place of paths.placesOf(path, cwd)) {
      const matches = (isPattern && (await matchesOf(place, cwd))) || [];
      for (const match of [place, ...matches]) {
        if (await paths.isConfiguration(match)) return "configuration";
        if (await paths.startsPrograms(match)) return "startup";
      }
    }
  }
  return undefined;
}

/** What a program does with a word is not known, so any of them may be a folder that it goes through. */
export async function concernOfNamed(
  words: readonly Pick<PathUse, "path" | "isPattern">[],
  cwd: string,
  paths: ProtectedPaths,
  reach: Reach = "tree",
): Promise<Concern> {
  const uses = words.flatMap(({ path: word, isPattern }) =>
    [...new Set([word, word.replace(/^[^=]*=/, ""), ...valuesIn(word)])].map((path) => ({ path, isPattern, reach })),
  );
  return concernOfChange(uses, cwd, paths);
}
