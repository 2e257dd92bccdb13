/** The files of a folder with their contents, within limits, and with a word on everything that is left out. */
import { readdir, readFile, stat } from "node:fs/promises";
import { extname, join } from "node:path";
import type { FolderUpload } from "@riziro/shared/messages";

const MIB = 1024 * 1024;
const MAX_FILE_BYTES = 50 * MIB;
const MAX_TOTAL_BYTES = 100 * MIB;
const MAX_FILES = 1000;
/**
 * Left out by name alone, whether the entry is a file or a folder.
 */
const GENERATED = new Set(["node_modules", ".git", ".svn", ".hg"]);
const SECRET_EXTENSIONS = new Set([".pem", ".pfx", ".p12", ".key", ".keystore", ".jks"]);
const SECRET_NAMES = new Set([
  ...[".env", ".env.local", ".env.production", "credentials.json", "secrets.json", "secret.key"],
  ...["id_rsa", "id_ed25519", "id_ecdsa"],
]);

/** `root` is a real path, and no link is followed. */
export async function readFolderUpload(root: string, isSafe: (real: string) => boolean): Promise<FolderUpload> {
  const { files, leftOut }: FolderUpload = { files: [], leftOut: [] };
  let total = 0;

  // Holds the file and returns undefined, or returns the reason why it was left out. The size is
  // checked before the content is read, so a huge file never enters memory.
  async function take(relativePath: string, name: string) {
    if (SECRET_NAMES.has(name) || SECRET_EXTENSIONS.has(extname(name).toLowerCase())) return "secret";
    const sourcePath = join(root, relativePath);
    const { size } = await stat(sourcePath);
    if (size > MAX_FILE_BYTES) return "too-large";
    // With 80 MiB held, a file of 30 MiB would make 110 and is refused as "limit", though it is
    // small enough by itself.
    if (files.length >= MAX_FILES || total + size > MAX_TOTAL_BYTES) return "limit";
    files.push({ relativePath, data: await readFile(sourcePath), sourcePath });
    total += size;
    return undefined;
  }

  async function walk(folder: string): Promise<void> {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      // The first "limit" ends the whole walk, even if a later file would still fit. Outer folders
      // add nothing on the way back, so it remains the last entry and stops them too.
      if (leftOut.at(-1)?.reason === "limit") return;
      const relativePath = join(folder, entry.name);
      let reason: FolderUpload["leftOut"][number]["reason"] | undefined;
      // The order matters: a folder that is generated or not safe is never entered. A link is
      // neither directory nor file here, so it falls through to "unreadable".
      if (GENERATED.has(entry.name)) reason = "generated";
      else if (!isSafe(join(root, relativePath))) reason = "secret";
      else if (entry.isDirectory()) await walk(relativePath);
      else if (entry.isFile()) reason = await take(relativePath, entry.name).catch(() => "unreadable" as const);
      else reason = "unreadable";
      if (reason) leftOut.push({ relativePath, reason });
    }
  }

  await walk("");
  return { files, leftOut };
}
