/** The files of a folder for another machine: within limits, and with a word on all that is left out. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { DroppedFile, LeftOutFile } from "@riziro/shared/messages";
import { isSecretFile } from "@riziro/shared/secrets";

interface FolderContent {
  name: string;
  /** The last word on it is there when all parts have been read. */
  leftOut: LeftOutFile[];
  /** In parts of so many bytes, or of one larger file. Each is read when it is asked for: photographs fill the memory. */
  read(partBytes: number): AsyncIterable<DroppedFile[]>;
}

const MIB = 1024 * 1024;
const MAX_FILE_BYTES = 50 * MIB;
const MAX_FILES = 1000;
const GENERATED = new Set(["node_modules", ".git", ".svn", ".hg"]);

interface FoundFile {
  folders: string[];
  filename: string;
  size: number;
  isExecutable: boolean;
}

/** `root` is a real path, and no link is followed. */
export async function readFolder(root: string, isSafe: (real: string) => boolean): Promise<FolderContent> {
  const name = basename(root);
  const found: FoundFile[] = [];
  const leftOut: LeftOutFile[] = [];

  async function take(folders: string[], filename: string) {
    if (isSecretFile(filename)) return "secret";
    const { size, mode } = await stat(join(root, ...folders, filename));
    if (size > MAX_FILE_BYTES) return "too-large";
    if (found.length >= MAX_FILES) return "limit";
    found.push({ folders, filename, size, isExecutable: (mode & 0o111) !== 0 });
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

  async function* read(partBytes: number): AsyncGenerator<DroppedFile[]> {
    let part: DroppedFile[] = [];
    let bytes = 0;
    for (const { folders, filename, size, isExecutable } of found) {
      if (bytes + size > partBytes && part.length > 0) {
        yield part;
        [part, bytes] = [[], 0];
      }
      try {
        const data = await readFile(join(root, ...folders, filename), "base64");
        part.push({ folders: [name, ...folders], filename, data, ...(isExecutable && { isExecutable }) });
        bytes += size;
      } catch {
        leftOut.push({ relativePath: join(...folders, filename), reason: "unreadable" });
      }
    }
    if (part.length > 0) yield part;
  }

  await walk([]);
  return { name, leftOut, read };
}
