/** The files of a folder with their contents, for another machine: within limits, and with a word on all that is left out. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { DroppedFile, LeftOutFile } from "@riziro/shared/messages";
import { isSecretFile } from "@riziro/shared/secrets";

interface FolderContent {
  name: string;
  files: DroppedFile[];
  leftOut: LeftOutFile[];
}

const MIB = 1024 * 1024;
const MAX_FILE_BYTES = 50 * MIB;
const MAX_TOTAL_BYTES = 100 * MIB;
const MAX_FILES = 1000;
const GENERATED = new Set(["node_modules", ".git", ".svn", ".hg"]);

/** `root` is a real path, and no link is followed. */
export async function readFolder(root: string, isSafe: (real: string) => boolean): Promise<FolderContent> {
  const { name, files, leftOut }: FolderContent = { name: basename(root), files: [], leftOut: [] };
  let total = 0;

  async function take(folders: string[], filename: string) {
    if (isSecretFile(filename)) return "secret";
    const path = join(root, ...folders, filename);
    const { size, mode } = await stat(path);
    if (size > MAX_FILE_BYTES) return "too-large";
    if (files.length >= MAX_FILES || total + size > MAX_TOTAL_BYTES) return "limit";
    files.push({
      folders: [name, ...folders],
      filename,
      data: await readFile(path, "base64"),
      ...(mode & 0o111 && { isExecutable: true }),
    });
    total += size;
    return undefined;
  }

  async function walk(folders: string[]): Promise<void> {
    for (const entry of await readdir(join(root, ...folders), { withFileTypes: true })) {
      if (leftOut.at(-1)?.reason === "limit") return;
      const relativePath = join(...folders, entry.name);
      let reason: LeftOutFile["reason"] | undefined;
      if (GENERATED.has(entry.name)) reason = "generated";
      else if (!isSafe(join(root, relativePath))) reason = "secret";
      else if (entry.isDirectory()) await walk([...folders, entry.name]);
      else if (entry.isFile()) reason = await take(folders, entry.name).catch(() => "unreadable" as const);
      else reason = "unreadable";
      if (reason) leftOut.push({ relativePath, reason });
    }
  }

  await walk([]);
  return { name, files, leftOut };
}
