/** What a command that only handles files does to each of them. */
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { realPathOf } from "@riziro/storage/files";
import type { FileChange } from "@riziro/shared/permissions";
import { isUsedByPrograms } from "./ordinary-files";
import { matchesOf } from "./real-path";

interface FileChanges {
  /** What it makes or writes over, moves or takes away. */
  touched: string[];
  /** The files that are no longer where they were. */
  lost: string[];
}

/** Who handles more at a time should be seen doing it. */
const MOST_FILES = 100;

/**
 * "links" when there are some among the files: in another folder they lead elsewhere. `placesOf` gives the places that a
 * word may stand for.
 */
export async function changesOf(
  { does, files, target }: FileChange,
  folder: string,
  placesOf: (path: string) => string[],
): Promise<FileChanges | "links" | "too many"> {
  const places: string[] = [];
  for (const { text, isPattern } of files) {
    for (const place of placesOf(text)) {
      const matches = isPattern ? await matchesOf(place, folder) : [];
      if (!matches) return "too many";
      places.push(...(matches.length > 0 ? matches : [place]));
    }
  }
  if (places.length > MOST_FILES) return "too many";

  const changes: FileChanges = { touched: [], lost: [] };
  for (const place of places) {
    if (does === "writes" || does === "makes folders") {
      const real = await realPathOf(place);
      if (does === "writes" || !(await isFolder(real))) changes.touched.push(real);
      continue;
    }
    const source = await ownPathOf(place);
    const found = await filesAt(source);
    if (typeof found === "string") return found;
    if (does !== "copies") changes.touched.push(source, ...found);
    if (does === "removes" || does === "moves") changes.lost.push(...found);
    for (const goal of target ? await goalsOf(place, placesOf(target.text), places.length > 1) : []) {
      const inner = found.map((file) => join(goal, relative(source, file)));
      // Whatever comes into a folder of hooks runs some day.
      if (inner.some((file) => file !== goal)) inner.push(join(goal, "pre-"));
      if (!(await isFolder(goal))) inner.push(goal);
      changes.touched.push(...(await Promise.all(inner.map(realPathOf))));
    }
  }
  return changes;
}

const statsOf = (path: string) => stat(path).catch(() => undefined);
export const isFolder = async (path: string) => (await statsOf(path))?.isDirectory() === true;

/** Where a file goes: into the target when that is a folder. One that has yet to be made counts by its name. */
async function goalsOf(source: string, targets: readonly string[], areMany: boolean): Promise<string[]> {
  const goals: string[] = [];
  for (const target of await Promise.all(targets.map(realPathOf))) {
    const inside = join(target, basename(source));
    const found = await statsOf(target);
    const isInside = areMany || found?.isDirectory() === true;
    // With a slash behind the source, some systems put what is in it straight into the target.
    if (!isInside || /[\\/]$/.test(source)) goals.push(target);
    if (isInside || (!found && isUsedByPrograms(`/${inside}`))) goals.push(inside);
  }
  return goals;
}

/** A link in the last place is meant itself. */
async function ownPathOf(place: string): Promise<string> {
  const name = basename(place);
  return /^\.{0,2}$/.test(name) ? realPathOf(place) : join(await realPathOf(dirname(place)), name);
}

/** None where nothing is. */
async function filesAt(path: string): Promise<string[] | "links" | "too many"> {
  const found = await lstat(path).catch(() => undefined);
  if (!found) return [];
  if (!found.isDirectory()) return found.isFile() ? [path] : "links";
  const files: string[] = [];
  const folders = [path];
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
    if (!entries || files.length + folders.length + entries.length > MOST_FILES) return "too many";
    for (const entry of entries) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name));
      else if (entry.isFile()) files.push(join(folder, entry.name));
      else return "links";
    }
  }
  return files;
}
