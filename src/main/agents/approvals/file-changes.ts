/** What a command that only handles files does to each of them. */
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { realPathOf } from "@riziro/storage/files";
import { isMadeAnew } from "@riziro/storage/shadow-git";
import type { FileChange } from "@riziro/shared/permissions";
import { isUsedByPrograms } from "./ordinary-files";
import { matchesOf } from "./real-path";

export interface FileChanges {
  /** What it makes or writes over, moves or takes away. */
  touched: string[];
  /** What it takes away for good. An empty folder ends with "/": no rewind brings one back. */
  lost: string[];
  /** Folders that are known to be made anew, which it takes away. */
  caches: string[];
  moves: { from: string; to: string }[];
  /** Not so when a link is among the files, which in another folder leads elsewhere, or when they are many. */
  isPlain: boolean;
}

/** Who handles more at a time should be seen doing it. */
const MOST_FILES = 100;
/** So many are counted of what goes. */
export const MOST_COUNTED = 2000;

/** `placesOf` gives the places that a word may stand for. */
export async function changesOf(
  { does, files, target }: FileChange,
  folder: string,
  placesOf: (path: string) => string[],
): Promise<FileChanges> {
  const changes: FileChanges = { touched: [], lost: [], caches: [], moves: [], isPlain: true };
  const places: string[] = [];
  for (const { text, isPattern } of files) {
    for (const place of placesOf(text)) {
      const matches = isPattern ? await matchesOf(place, folder) : [];
      changes.isPlain &&= matches !== undefined;
      places.push(...(matches?.length ? matches : [place]));
    }
  }
  const most = does === "removes" ? MOST_COUNTED : MOST_FILES;
  changes.isPlain &&= places.length <= most;

  for (const place of places.slice(0, most)) {
    if (does === "writes" || does === "makes folders") {
      const real = await realPathOf(place);
      if (does === "writes" || !(await isFolder(real))) changes.touched.push(real);
      continue;
    }
    const source = await ownPathOf(place);
    const found = await look(source, most - changes.lost.length, does === "removes");
    changes.isPlain &&= found.isPlain;
    changes.caches.push(...found.caches);
    if (does !== "copies" && !found.caches.includes(source)) changes.touched.push(source, ...found.files);
    if (does === "removes") changes.lost.push(...found.files, ...found.emptyFolders);
    for (const goal of target ? await goalsOf(place, placesOf(target.text), places.length > 1) : []) {
      const inner = found.files.map((file) => join(goal, relative(source, file)));
      if (does === "moves") changes.moves.push(...inner.map((to, at) => ({ from: found.files[at]!, to })));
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

/** Nothing is found where nothing is. */
async function look(path: string, most: number, passesOverCaches: boolean) {
  const stats = await lstat(path).catch(() => undefined);
  const isGone = !stats && passesOverCaches && isMadeAnew(basename(path), []);
  const found = {
    files: [] as string[],
    emptyFolders: [] as string[],
    caches: isGone ? [path] : [],
    isPlain: true,
  };
  if (stats && !stats.isDirectory()) return { ...found, files: [path], isPlain: stats.isFile() };
  const folders = stats ? [path] : [];
  for (const folder of folders) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
    if (passesOverCaches && isMadeAnew(basename(folder), entries ?? [])) {
      found.caches.push(folder);
      continue;
    }
    const count = found.files.length + folders.length + (entries?.length ?? 0);
    found.isPlain &&= entries !== undefined && count <= most;
    if (entries?.length === 0) found.emptyFolders.push(`${folder}/`);
    if (found.files.length > most) break;
    for (const entry of entries ?? []) {
      const inner = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(inner);
      else found.files.push(inner);
      found.isPlain &&= entry.isDirectory() || entry.isFile();
    }
  }
  return found;
}
