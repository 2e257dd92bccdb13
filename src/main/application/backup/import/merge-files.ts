/** Plain files of another computer are merged with those that are here. What is here stays. */
import { existsSync } from "node:fs";
import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  hashFile,
  isDiskFull,
  measure,
  onDisk,
  putInPlace,
  readFolderSync,
  resolveWithoutLinks,
} from "@riziro/storage/files";
import { CLOCK_GRAIN_MS } from "../seen-files";

export interface MergeOptions {
  /** The folder that nothing may leave. Whoever works in it may have put links there. */
  root: string;
  /** A file that was changed later takes the place of the one here, which is kept. */
  prefersNewer?: boolean;
  /** Those of the package's files that have been here: what of them is missing was deleted or renamed. */
  seen?: ReadonlySet<string>;
  /** The file here is worth nothing beside the other one. */
  isReplaceable?(name: string, text: string): boolean;
  /** Throws when the program is ending: the rest is done at the next start. */
  assertGoingOn(): void;
  keep(path: string): Promise<void>;
  warn(text: string): void;
  /** The file here stays, and the package has another one. Answers whether that has been laid elsewhere. */
  leaveOut(source: string, place: string): Promise<boolean>;
  /** It is still in the package alone. */
  missed?(source: string): void;
}

/** A file, or a folder with all that it holds. Answers how many files are new here. */
export async function mergeFiles(source: string, target: string, options: MergeOptions): Promise<number> {
  options.assertGoingOn();
  const found = await lstat(onDisk(source)).catch(() => undefined);
  if (!found) return 0;
  try {
    const place = existsSync(options.root) ? resolveWithoutLinks(options.root, target) : target;
    if (found.isDirectory()) {
      if (!existsSync(onDisk(place)) && !options.seen) {
        const { count } = await measure(source);
        await putInPlace(source, place);
        return count;
      }
      let count = 0;
      for (const { name } of readFolderSync(source))
        count += await mergeFiles(join(source, name), join(place, name), options);
      return count;
    }
    const isSeen = options.seen?.has(source) === true;
    if (!(await lstat(onDisk(place)).catch(() => undefined))) {
      return !isSeen && (await putInPlace(source, place)) ? 1 : 0;
    }
    // One link is as good as another, and none takes the place of a file.
    if (found.isSymbolicLink()) return 0;
    // What has been here was exchanged since then, by one that can be a copy with an older date.
    const prefersNewer = options.prefersNewer === true && !isSeen;
    if (!(await isWorthReplacing(source, place, { ...options, prefersNewer }))) {
      const isOther = !isSeen && !(await isSameFile(source, place));
      if (isOther && !(await options.leaveOut(source, place))) options.missed?.(source);
      return 0;
    }
    await options.keep(place);
    return (await putInPlace(source, place, { supersedes: true })) ? 1 : 0;
  } catch (error) {
    options.assertGoingOn();
    if (isDiskFull(error)) throw error;
    options.missed?.(source);
    options.warn(`未恢复 ${target}: ${(error as Error).message}`);
    return 0;
  }
}

async function isWorthReplacing(
  source: string,
  place: string,
  { isReplaceable, prefersNewer }: MergeOptions,
): Promise<boolean> {
  const { size, mtimeMs } = await lstat(place);
  if (prefersNewer && (await lstat(source)).mtimeMs > mtimeMs + CLOCK_GRAIN_MS) {
    return (await hashFile(source)) !== (await hashFile(place));
  }
  if (!isReplaceable || size > 1024 * 1024) return false;
  const [own, foreign] = await Promise.all([readFile(place, "utf8"), readFile(source, "utf8")]);
  return own !== foreign && (own.trim() === "" || isReplaceable(place, own));
}

const MOST_COMPARED = 1024 * 1024;

async function isSameFile(one: string, other: string): Promise<boolean> {
  const [{ size }, there] = await Promise.all([lstat(one), lstat(other)]);
  if (size !== there.size) return false;
  return size > MOST_COMPARED || (await hashFile(one)) === (await hashFile(other));
}
