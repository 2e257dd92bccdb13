/** A long text of a stored message that lies in a file of its own. The message itself holds the text's beginning. */
export interface BlobRef {
  /** Where the text stands in the message: "message.content[2].text". */
  path: string;
  /** "sha256:" and 64 hexadecimal digits, of the whole text as UTF-8. */
  hash: string;
  /** Length of the whole text as UTF-8. */
  bytes: number;
  /** The text's length in UTF-16 units, as JavaScript counts. */
  chars: number;
}

/** The field of a stored message that lists its references. */
export const BLOB_REFS_KEY = "_riziroBlobs";

/** The references of a stored message that name a text; what is damaged is left out. */
export function collectBlobRefs(message: unknown): BlobRef[] {
  const refs =
    typeof message === "object" && message !== null && (message as { [BLOB_REFS_KEY]?: unknown })[BLOB_REFS_KEY];
  return Array.isArray(refs) ? refs.filter(isBlobRef) : [];
}

export function isBlobRef(value: unknown): value is BlobRef {
  if (typeof value !== "object" || value === null) return false;
  const { path, hash, bytes, chars } = value as Partial<Record<keyof BlobRef, unknown>>;
  return typeof path === "string" && isBlobHash(hash) && isLength(bytes) && isLength(chars);
}

export function isBlobHash(value: unknown): value is string {
  return typeof value === "string" && /^sha256:[0-9a-f]{64}$/.test(value);
}

const isLength = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;
