/** Long texts of stored messages, each in a file named by its content: the same text is stored once. */
import { constants } from "node:buffer";
import { lstatSync, readFileSync, realpathSync, utimesSync } from "node:fs";
import { join, relative } from "node:path";
import { isBlobHash } from "@riziro/shared/agent-messages";
import { atomicWriteFileSync, ensureFolder, errorCode, PathOutsideError, readPlainFile, resolveInside } from "../files";
import { hashOfText, isLosslessText } from "./text-hash";

export interface StoredBlob {
  hash: string;
  bytes: number;
}

/** The only rule for where a text lies under a blob root. */
export function blobPathForHash(hash: string, blobRoot: string): string {
  if (!isBlobHash(hash)) throw new Error("INVALID_BLOB_HASH");
  const digits = hash.slice("sha256:".length);
  return join(blobRoot, digits.slice(0, 2), digits.slice(2, 4), digits);
}

/** A file that no longer holds the text it is named after is written anew. */
export function writeBlob(blobRoot: string, text: string): StoredBlob {
  if (!isLosslessText(text)) throw new Error("NON_LOSSLESS_UTF8");
  const content = Buffer.from(text);
  const hash = hashOfText(text);
  const path = blobPathForHash(hash, blobRoot);
  ensureFolder(blobRoot);
  assertNoSymlinkInBlobPath(path, blobRoot);
  // The file's time tells whoever is removing unused texts just now that this one is in use.
  if (holds(path, content)) utimesSync(path, new Date(), new Date());
  else atomicWriteFileSync(path, content);
  return { hash, bytes: content.length };
}

/** Undefined when there is no such text. The caller checks that it is the one it wants. */
export async function readBlob(blobRoot: string, hash: string): Promise<string | undefined> {
  const path = blobPathForHash(hash, blobRoot);
  try {
    assertNoSymlinkInBlobPath(path, blobRoot);
    return (await readPlainFile(path, constants.MAX_STRING_LENGTH)).toString();
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}

/** Above the blob root links are fine: a home directory may lie behind one. Below it nobody but us creates entries. */
export function assertNoSymlinkInBlobPath(path: string, blobRoot: string): void {
  if (resolveWithin(blobRoot, path) !== join(realpathSync(blobRoot), relative(blobRoot, path))) {
    throw new Error("UNSAFE_BLOB_PATH");
  }
}

function resolveWithin(blobRoot: string, path: string): string | undefined {
  try {
    return resolveInside(blobRoot, path);
  } catch (error) {
    if (error instanceof PathOutsideError) return undefined;
    throw error;
  }
}

function holds(path: string, content: Buffer): boolean {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  return stats !== undefined && stats.isFile() && stats.size === content.length && readFileSync(path).equals(content);
}
