/** Whose the files are that a call takes away or writes over, and whether they can be had again. */
import { statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname } from "node:path";
import { isWithin, realPathOf } from "@riziro/storage/files";
import { DEFAULT_LIMITS } from "@riziro/storage/shadow-git";
import { ignoredFiles } from "./git-repository";
import type { CallPlace } from "./inspect-call";

export const madeHere = async ({ filesMadeHere }: CallPlace): Promise<ReadonlySet<string>> =>
  (await filesMadeHere?.()) ?? new Set();

/** Nobody keeps anything that matters among the machine's passing files; in folders there, they may. */
export async function isScratch(real: string): Promise<boolean> {
  const scratch = await realPathOf(tmpdir());
  return real === scratch || dirname(real) === scratch;
}

const isBornSince = (path: string, begunAt = Infinity) => {
  try {
    return Math.floor(statSync(path).birthtimeMs) > begunAt;
  } catch {
    // Not there, or nobody may look.
    return false;
  }
};

/** On a Mac, the machine has a folder for each person's passing files, and agents know only the other one. */
export const holdsPassingFiles = async (real: string): Promise<boolean> =>
  (await Promise.all([tmpdir(), "/tmp"].map(realPathOf))).includes(real);
/** Among them, what has come since the run began is taken for the agent's. */
export const isPassing = async (file: string, { begunAt }: CallPlace): Promise<boolean> =>
  isBornSince(file, begunAt) && (await holdsPassingFiles(dirname(file)));

/** Neither made in this session, nor left out by git, which does so with what programs make. */
export async function filesOfPerson(files: readonly string[], folder: string, place: CallPlace): Promise<string[]> {
  if (files.length === 0) return [];
  const made = await madeHere(place);
  const others: string[] = [];
  for (const file of files) {
    // Nobody writes down who has made an empty folder.
    const isOurs = file.endsWith("/")
      ? isBornSince(file, place.begunAt)
      : made.has(file) || (await isPassing(file, place));
    if (!isOurs) others.push(file);
  }
  const ignored = await ignoredFiles(folder, others);
  return others.filter((file) => !ignored.has(file));
}

/** What is in these files is the agent's own, or a rewind could write it again. */
export async function areKept(files: readonly string[], place: CallPlace): Promise<boolean> {
  if (await place.canBringBack(files)) return true;
  const made = await madeHere(place);
  for (const file of files) if (!made.has(file) && !(await isScratch(file))) return false;
  return true;
}

/** Whoever writes a file of these folders by its name has it saved before, unless it is large. */
export async function areSavedFirst(files: readonly string[], folders: readonly string[]): Promise<boolean> {
  const sizes = await Promise.all(files.map(async (file) => (await stat(file)).size));
  return (
    sizes.every((size) => size <= DEFAULT_LIMITS.maxFileBytes) &&
    files.every((file) => folders.some((folder) => isWithin(folder, file)))
  );
}
