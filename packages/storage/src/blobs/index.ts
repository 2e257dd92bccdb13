export { assertNoSymlinkInBlobPath, blobPathForHash, readBlob, writeBlob, type StoredBlob } from "./blob-store";
export {
  createAgentPayloadCodec,
  createBlobStore,
  createChatPayloadCodec,
  createPayloadCodec,
  STORED_LINE_MAX_BYTES,
  type BlobStore,
  type PayloadCodec,
  type PayloadCodecOptions,
  type PayloadContext,
} from "./payload-codec";
export { textOfRef, validateBlobRefs, type PayloadIssue, type StoredLine } from "./stored-line";
export {
  blobHashesIn,
  copyBlobs,
  findUnusedBlobs,
  readBlobHashes,
  removeUnusedBlobs,
  type UnusedBlob,
} from "./blob-keeping";
export { hashOfText } from "./text-hash";
