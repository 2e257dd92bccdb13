export { BLOB_REFS_KEY, collectBlobRefs, isBlobHash, isBlobRef, type BlobRef } from "./blob-ref";
export type * from "./sdk-message";
