/** The work in a session's folder goes to another one. At every moment each file is whole in at least one of them. */
import { lstat, mkdir, rmdir } from "node:fs/promises";
import { join, parse } from "node:path";
import { errorCode, moveEntry, onDisk, readFolderSync } from "@riziro/storage/files";

interface Names {
  /** What is not to be moved. */
  stays?(name: string): boolean;
  /** What the target keeps for itself. */
  isReserved?(name: string): boolean;
}

const entryAt = (path: string) => lstat(onDisk(path)).catch(ignoring("ENOENT"));

/** Can be repeated after it was cut off. Nothing in the target is replaced: what finds its name taken gets another. */
export async function moveEntries(from: string, to: string, { stays, isReserved }: Names = {}): Promise<void> {
  if (!(await entryAt(from))?.isDirectory()) return;
  await mkdir(onDisk(to), { recursive: true, mode: 0o700 });
  for (const entry of readFolderSync(from)) {
    if (stays?.(entry.name)) continue;
    const { name: stem, ext } = parse(entry.name);
    for (let count = 0; ; count++) {
      const name = count === 0 ? entry.name : `${stem}-${count}${ext}`;
      if (count === 0 && isReserved?.(name)) continue;
      const other = await entryAt(join(to, name));
      if (other && !(other.isDirectory() && entry.isDirectory())) continue;
      await (other ? moveEntries : moveEntry)(join(from, entry.name), join(to, name));
      break;
    }
  }
  await removeIfEmpty(from);
}

export const removeIfEmpty = (folder: string) => rmdir(onDisk(folder)).catch(ignoring("ENOENT", "ENOTEMPTY", "EEXIST"));

export function ignoring(...codes: string[]) {
  return (error: unknown): undefined => {
    if (!codes.includes(errorCode(error) ?? "")) throw error;
    return undefined;
  };
}
