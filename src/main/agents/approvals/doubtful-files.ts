/**
 * A project comes from strangers, and many programs obey files in it whatever they are told. So a command runs unasked only
 * where all that its programs obey is known to be harmless.
 */
import { existsSync } from "node:fs";
import { basename, delimiter, dirname, extname, isAbsolute, join, relative } from "node:path";
import { ofVersionManagers, type ObeyedFiles } from "@riziro/shared/permissions";
import { createFolderReader, errorCode, readPlainFile, type FolderReader } from "@riziro/storage/files";
import { isFolder } from "./file-changes";
import { gitFolderOf } from "./git-repository";
import { matchesOf, mayStandFor } from "./real-path";

const MAX_BYTES = 500_000;
/** Of those that name each other. */
const MAX_FILES = 100;

/** The first file of which nobody knows that it does no harm, as it is to be shown. Undefined when there is none. */
export async function findDoubtfulFile(
  start: string,
  homeDir: string,
  obeyed: Iterable<ObeyedFiles>,
): Promise<string | undefined> {
  const reader = createFolderReader();
  for (const one of [ofVersionManagers, ...obeyed]) {
    for (const folder of one.inGitFolder ? [await gitFolderOf(start)] : foldersAbove(start, homeDir)) {
      const found = folder && (await doubtfulIn(folder, one, folder === homeDir, reader));
      if (found) return relative(start, found);
    }
  }
  return undefined;
}

/** What lies above the home folder is the system's. */
function foldersAbove(start: string, homeDir: string): string[] {
  const above = dirname(start);
  return start === homeDir || above === start ? [start] : [start, ...foldersAbove(above, homeDir)];
}

async function doubtfulIn(
  folder: string,
  { names, read }: ObeyedFiles,
  isHome: boolean,
  reader: FolderReader,
): Promise<string | undefined> {
  // Hidden files there are the person's own settings, and no agent writes them unasked.
  const known = isHome ? names.filter((name) => !name.startsWith(".")) : names;
  const files = new Set<string>();
  for (const [place, some] of Map.groupBy(known, dirname)) {
    const places = await matchesOf(place, folder, undefined, reader.namesIn);
    if (!places) return join(folder, place);
    for (const one of places) for (const file of await filesCalled(some, join(folder, one), reader)) files.add(file);
  }
  for (const file of files) {
    const named = await readIfThere(file, read).catch(() => undefined);
    if (!named || files.size > MAX_FILES) return file;
    for (const name of named) files.add(join(dirname(file), name));
  }
  return undefined;
}

async function filesCalled(names: readonly string[], folder: string, reader: FolderReader): Promise<string[]> {
  const wanted = names.map((name) => basename(name));
  // Whether the disk takes capitals for small letters, only the disk knows.
  const isWanted = (name: string) => wanted.some((one) => mayStandFor(one.toLowerCase(), name.toLowerCase()));
  // What may not be listed can be opened by its name all the same.
  const found = await reader.namesIn(folder).catch(() => wanted.filter((name) => !name.includes("*")));
  return found.filter(isWanted).map((name) => join(folder, name));
}

const isMissing = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");

/** The further files that it names; none for a file that is not there. */
async function readIfThere(file: string, read: ObeyedFiles["read"]): Promise<readonly string[] | undefined> {
  let text: string;
  try {
    text = (await readPlainFile(file, MAX_BYTES, { followsLinks: true })).toString();
  } catch (error) {
    // Some call a folder ".env".
    return isMissing(error) || (await isFolder(file)) ? [] : undefined;
  }
  // Programs may read another encoding out of it.
  return /[\0\ufffd]/.test(text) ? undefined : read?.(text, file);
}

/** Whether a line that writes these files also runs what obeys such ones. Hidden ones no agent writes unasked. */
export function areObeyed(written: readonly string[], obeyed: readonly ObeyedFiles[]): boolean {
  const names = obeyed.flatMap((one) => one.names).filter((name) => !name.startsWith("."));
  return written.some((file) => names.some((name) => extname(name) === extname(file).toLowerCase()));
}

/** A search path that begins in the working folder finds the project's own programs there. */
export const bringsProgram = (folder: string, program: string, searchPath = process.env.PATH ?? ""): boolean =>
  searchPath.split(delimiter).some((entry) => !isAbsolute(entry) && existsSync(join(folder, entry, program)));
