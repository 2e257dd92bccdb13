export { blobPathForHash, readBlob, writeBlob } from "./blob-store";
export {
  createAgentPayloadCodec,
  createBlobStore,
  createChatPayloadCodec,
  STORED_LINE_MAX_BYTES,
  type PayloadCodec,
} from "./payload-codec";
export { type PayloadIssue } from "./stored-line";
export { blobHashesIn, copyBlobs, findUnusedBlobs, readBlobHashes, removeUnusedBlobs } from "./blob-keeping";
export { hashOfText } from "./text-hash";
