/** What a command that only handles files does to each of them. */
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { isMadeAnew } from "@riziro/storage/shadow-git";
import { isLeftByDesktop, isWithin, realPathOf } from "@riziro/storage/files";
import type { FileChange } from "@riziro/shared/permissions";
import { isUsedByPrograms } from "./ordinary-files";
import { matchesOf, mayStandFor } from "./real-path";

export interface FileChanges {
  /** What it makes or writes over, moves or takes away. */
  touched: string[];
  /** What it takes away for good. An empty folder ends with "/": no rewind brings one back. */
  lost: string[];
  /** What is known to be made anew, and it takes away. */
  caches: string[];
  moves: { from: string; to: string }[];
  /** Not so when a link is among the files, which in another folder leads elsewhere, or when they are many. */
  isPlain: boolean;
}

/** Who handles more at a time should be seen doing it. */
const MOST_FILES = 100;
/** Of the files that go, so many are counted. */
export const MOST_COUNTED = 2000;
const MOST_SEARCHED = 4000;
type Kind = NonNullable<FileChange["found"]>["type"];

/** `placesOf` gives the places that a word may stand for. */
export async function changesOf(
  { does, files, target, found: search }: FileChange,
  folder: string,
  placesOf: (path: string) => string[],
): Promise<FileChanges> {
  const changes: FileChanges = { touched: [], lost: [], caches: [], moves: [], isPlain: true };
  const places: string[] = [];
  // The person reads which files go. No program removes "." or "..", but a search begins there.
  const isLike = does === "removes" ? mayStandFor : undefined;
  const isTaken = (place: string) => !isLike || search !== undefined || !/(^|\/)\.\.?$/.test(place);
  for (const { text, isPattern } of files) {
    for (const place of placesOf(text)) {
      const matches = isPattern ? (await matchesOf(place, folder, isLike))?.filter(isTaken) : [];
      changes.isPlain &&= matches !== undefined;
      places.push(...(matches?.length ? matches : [place]));
    }
  }
  if (search) {
    const result = await findBelow(places, search);
    changes.isPlain &&= result.isWhole;
    changes.caches.push(...result.caches);
    places.splice(0, places.length, ...result.places);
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
    if (does === "removes" && (await isInCache(source, folder))) {
      changes.caches.push(source);
      continue;
    }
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

async function isInCache(path: string, folder: string): Promise<boolean> {
  const parent = dirname(path);
  if (parent === folder || !isWithin(folder, parent)) return false;
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  return isMadeAnew(basename(parent), entries) || isInCache(parent, folder);
}

/** Caches are not searched: whatever is found there is made anew. What is found goes with all that is in it. */
async function findBelow(
  starts: readonly string[],
  { name, type, deepest = Infinity }: NonNullable<FileChange["found"]>,
) {
  const result = { places: [] as string[], caches: [] as string[], isWhole: true };
  const isFound = (path: string, kind: Kind) => (!name || name.test(basename(path))) && (!type || type === kind);
  const folders: { path: string; depth: number }[] = [];
  const meet = (path: string, kind: Kind, depth: number) => {
    if (isFound(path, kind)) result.places.push(path);
    else if (kind === "folder" && depth < deepest) folders.push({ path, depth });
  };
  for (const start of starts) {
    const stats = await lstat(start).catch(() => undefined);
    if (stats) meet(start, stats.isDirectory() ? "folder" : stats.isFile() ? "file" : undefined, 0);
  }
  for (const { path, depth } of folders) {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => undefined);
    result.isWhole &&= entries !== undefined && folders.length <= MOST_SEARCHED;
    if (folders.length > MOST_SEARCHED || result.places.length > MOST_COUNTED) break;
    if (isMadeAnew(basename(path), entries ?? [])) {
      result.caches.push(path);
      continue;
    }
    for (const entry of entries ?? []) {
      const kind = entry.isDirectory() ? "folder" : entry.isFile() ? "file" : undefined;
      meet(join(path, entry.name), kind, depth + 1);
    }
  }
  return result;
}

/** Nothing is found where nothing is. */
async function look(path: string, most: number, passesOverCaches: boolean) {
  const stats = await lstat(path).catch(() => undefined);
  const name = basename(path);
  const isGone =
    passesOverCaches && ((!stats && isMadeAnew(name, [])) || (!stats?.isDirectory() && isLeftByDesktop(name)));
  const found = {
    files: [] as string[],
    emptyFolders: [] as string[],
    caches: isGone ? [path] : [],
    isPlain: true,
  };
  if (isGone) return found;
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
      if (passesOverCaches && entry.isFile() && isLeftByDesktop(entry.name)) continue;
      if (entry.isDirectory()) folders.push(inner);
      else found.files.push(inner);
      found.isPlain &&= entry.isDirectory() || entry.isFile();
    }
  }
  return found;
}
