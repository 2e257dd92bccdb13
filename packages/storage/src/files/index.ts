export { diskReason } from "@riziro/shared";
export { assertUnchanged } from "./assert-unchanged";
export { assertHere, DataAway, isAway, refuseIn } from "./away";
export { compareLogs } from "./compare-logs";
export { copyEntry, moveEntry } from "./copy-entry";
export { followDamage, tellDamage, type Damage } from "./damage";
export { onDisk, readFolderSync, type FolderEntry } from "./disk-names";
export {
  atomicWriteBeside,
  atomicWriteFile,
  atomicWriteFileSync,
  createFlushedFile,
  ensureFolder,
  flushEntry,
} from "./durable-write";
export { errorCode, isDiskFull } from "./error-code";
export { FileLockTimeout, whileFileLocked, type FileLockOptions } from "./file-lock";
export { filesAt, statsOf, type DiskFile } from "./files-at";
export { fittingName } from "./fitting-name";
export { fileStamp } from "./file-stamp";
export { hasContent } from "./has-content";
export { hashFile } from "./hash-file";
export {
  createJsonDocument,
  DocumentRefusal,
  type JsonDocument,
  type JsonDocumentOptions,
  type StoredDocument,
} from "./json-document";
export { isLeftByDesktop } from "./left-by-desktop";
export { createLineLog, type LineLog, type LinePage } from "./line-log";
export { measure, roomOf, type Room } from "./measure";
export { namesIn } from "./names-in";
export { hasChangedCopy, openableCopy, type OpenableCopy } from "./openable-copy";
export { personalFolders } from "./personal-folders";
export { assertPlainFile } from "./plain-file";
export { ensurePrivateFolder, temporaryFolder } from "./private-folder";
export { putInPlace } from "./put-in-place";
export { folded, isOfProcess, isWithin, realPathOf, realPathsOf } from "./real-path";
export { encodedAlone, separated, textOfRecord } from "./record-texts";
export { renamePatiently } from "./rename";
export { isReplacementName, removeFolder, replaceFolder, settleReplacements } from "./replace-folder";
export { PathOutsideError, resolveInside, resolveWithoutLinks } from "./resolve-inside";
export { setAside } from "./set-aside";
export { watchFile } from "./watch-file";
