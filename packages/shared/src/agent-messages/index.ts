export { BLOB_REFS_KEY, collectBlobRefs, isBlobHash, isBlobRef, type BlobRef } from "./blob-ref";
export { callIdsOf } from "./calls";
export { isLegacyMessage, upgradeLegacyMessage, type LegacyMessage } from "./legacy-message";
export { withPathsMoved } from "./moved-paths";
export { promptTextOf } from "./prompt-text";
export { isMainReply, replyText } from "./replies";
export type * from "./sdk-message";
export { isTaskEnd } from "./task-end";
export * from "./thinking-signature";
