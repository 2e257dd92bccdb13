import { lstatSync, readdirSync } from "node:fs";
import { join, sep } from "node:path";
import { fileStamp, folded, stampOf } from "../files";

/**
 * What lies directly in a Skill's folder. One look serves all that a turn asks of it: people have hundreds of Skills, and
 * each turn looks at every one.
 */
export interface FolderLook {
  files: readonly { name: string; stamp: string; changedAt: bigint }[];
  folders: readonly string[];
  /** Links, pipes and the like. */
  others: readonly string[];
  /** A file has changed just now. Some disks tell times only to two seconds, so its next change may leave no trace. */
  isFresh: boolean;
}

const LONGEST_TICK_MS = 2000;

/** Throws for what cannot be read. */
export function lookInto(folder: string): FolderLook {
  const files: FolderLook["files"][number][] = [];
  const [folders, others]: string[][] = [[], []];
  const now = Date.now();
  // What an archive has dated into the future is not fresh for ever.
  const isJustNow = (time: bigint) => Math.abs(now - Number(time / 1_000_000n)) < LONGEST_TICK_MS;
  let isFresh = false;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const { name } = entry;
    if (!entry.isFile()) (entry.isDirectory() ? folders : others)!.push(name);
    else {
      const stats = lstatSync(folder + sep + name, { bigint: true });
      files.push({ name, stamp: stampOf(stats), changedAt: stats.ctimeNs });
      isFresh ||= isJustNow(stats.mtimeNs) || isJustNow(stats.ctimeNs);
    }
  }
  return { files, folders: folders!, others: others!, isFresh };
}

/** As the disk finds it, which may not tell capitals from small letters. */
const isCalled = (name: string) => (found: string) => found === name || folded(found) === folded(name);

export const holdsFile = ({ files }: FolderLook, name: string): boolean =>
  files.some((file) => isCalled(name)(file.name));

/** `fileStamp`, without another look at the disk where there was one. */
export function stampIn(folder: string, name: string, look?: FolderLook): string | undefined {
  if (!look || look.others.some(isCalled(name))) return fileStamp(join(folder, name));
  return look.files.find((file) => isCalled(name)(file.name))?.stamp;
}
