export {
  RewindStoreError,
  type FileVersion,
  type RewindOperationJournal,
  type RewindRecoveryManifest,
} from "./records";
export { createRewindStore, type RewindStore } from "./rewind-store";
