export { BLOB_REFS_KEY, collectBlobRefs, isBlobHash, isBlobRef, type BlobRef } from "./blob-ref";
export { isLegacyMessage, upgradeLegacyMessage } from "./legacy-message";
export { withPathsMoved } from "./moved-paths";
export * from "./reading";
export type * from "./sdk-message";
