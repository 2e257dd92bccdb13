/**
 * On Linux a name is any row of bytes, and old Chinese archives leave names behind that are no UTF-8. In texts, each byte
 * of such a name that is not ASCII stands as half of a surrogate pair, which no other name holds.
 */
import { readdirSync, type Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { renamePatiently as rename } from "@riziro/desktop/files";
import { errorCode } from "./error-code";
import { endMoment } from "./moment";

const BYTES = /([\udc80-\udcff]+)/u;
const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/** What the file system takes for such a text. Every other path stays as it is. */
export function onDisk(path: string): string | Buffer {
  if (path.isWellFormed()) return path;
  const pieces = path.split(BYTES);
  return Buffer.concat(
    pieces.map((piece, index) =>
      index % 2 === 1 ? Uint8Array.from(piece, (half) => half.charCodeAt(0) & 0xff) : Buffer.from(piece),
    ),
  );
}

/** The text for a name, or a link's goal, as the disk has it. */
export function nameFromDisk(bytes: Uint8Array): string {
  try {
    return strict.decode(bytes);
  } catch {
    return Array.from(bytes, (byte) => String.fromCharCode(byte < 0x80 ? byte : 0xdc00 + byte)).join("");
  }
}

export type FolderEntry = Pick<Dirent, "name" | "isDirectory" | "isFile" | "isSymbolicLink">;

export function readFolderSync(path: string): FolderEntry[] {
  const entries = readdirSync(onDisk(path), { withFileTypes: true }) as Dirent[];
  if (!entries.some(({ name }) => name.includes("\ufffd"))) return entries;
  return readdirSync(onDisk(path), { withFileTypes: true, encoding: "buffer" }).map((entry) => ({
    name: nameFromDisk(entry.name),
    isDirectory: () => entry.isDirectory(),
    isFile: () => entry.isFile(),
    isSymbolicLink: () => entry.isSymbolicLink(),
  }));
}

export function renamePatiently(from: string, to: string): void {
  rename(onDisk(from), onDisk(to));
  endMoment();
}

/** A folder that is not there holds nothing; one that cannot be read is a failure. */
export async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}
