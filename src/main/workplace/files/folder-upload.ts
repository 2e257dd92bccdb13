/** The files of a folder with their contents, for another machine: within limits, and with a word on all that is left out. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { DroppedFile, LeftOutFile } from "@riziro/shared/messages";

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
const SECRET_EXTENSIONS = new Set([".pem", ".pfx", ".p12", ".key", ".keystore", ".jks"]);
const SECRET_NAMES = new Set([
  ".env",
  ".env.local",
  ".env.production",
  "credentials.json",
  "secrets.json",
  "secret.key",
  "id_rsa",
  "id_ed25519",
  "id_ecdsa",
]);

/** `root` is a real path, and no link is followed. */
export async function readFolder(root: string, isSafe: (real: string) => boolean): Promise<FolderContent> {
  const { name, files, leftOut }: FolderContent = { name: basename(root), files: [], leftOut: [] };
  let total = 0;

  async function take(folders: string[], filename: string) {
    if (SECRET_NAMES.has(filename) || SECRET_EXTENSIONS.has(extname(filename).toLowerCase())) return "secret";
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
