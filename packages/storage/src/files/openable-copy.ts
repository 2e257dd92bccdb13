import { createHash } from "node:crypto";
import { existsSync, utimesSync } from "node:fs";
import { readdir, stat, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { atomicWriteFile } from "./durable-write";
import { hashFile } from "./hash-file";
import { ensurePrivateFolder } from "./private-folder";

export interface OpenableCopy {
  filePath: string;
  sha256: string;
  /** Somebody has saved another text in it, and nobody writes over that. */
  isChanged: boolean;
}

/**
 * A copy that other programs can open, in a folder of `root` that is named after its content. It is read-only: whoever
 * changes it there is asked where to save that.
 */
export async function openableCopy(root: string, name: string, content: Uint8Array): Promise<OpenableCopy> {
  const sha256 = createHash("sha256").update(content).digest("hex");
  const folder = join(root, sha256);
  [root, folder].forEach(ensurePrivateFolder);
  const filePath = join(folder, name);
  if (existsSync(filePath)) {
    // The copy is in use again.
    await utimes(folder, new Date(), new Date());
    return { filePath, sha256, isChanged: !(await holds(filePath, sha256)) };
  }
  await atomicWriteFile(filePath, content, 0o400);
  return { filePath, sha256, isChanged: false };
}

/** What lies beside a copy has this time until somebody saves it. */
const BROUGHT_AT = new Date("2000-01-01T00:00:00Z");

/** What the copy shows or needs, at its place beside it. Nobody writes over what somebody has saved there. */
export async function bringBeside(copy: string, place: string, content: Uint8Array): Promise<void> {
  const path = join(dirname(copy), place);
  const sha256 = createHash("sha256").update(content).digest("hex");
  if (existsSync(path) && !(await isBrought(path)) && !(await holds(path, sha256))) return;
  await atomicWriteFile(path, content, 0o600, (temporary) => utimesSync(temporary, BROUGHT_AT, BROUGHT_AT));
}

const isBrought = async (path: string): Promise<boolean> =>
  (await stat(path).catch(() => undefined))?.mtimeMs === BROUGHT_AT.getTime();

/** Whether a folder of such copies holds what somebody has saved there, or has open. */
export async function hasChangedCopy(folder: string): Promise<boolean> {
  const sha256 = basename(folder);
  if (!/^[\da-f]{64}$/.test(sha256)) return false;
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isDirectory() && !(await isBrought(path)) && !(await holds(path, sha256))) return true;
  }
  return false;
}

const holds = (path: string, sha256: string): Promise<boolean> =>
  hashFile(path).then(
    (hash) => hash === sha256,
    () => false,
  );
