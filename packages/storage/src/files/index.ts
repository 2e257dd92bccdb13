export { diskReason } from "@riziro/shared";
export { assertUnchanged } from "./assert-unchanged";
export { assertHere, handOver, handoversOf, isAway, refuseIn } from "./away";
export { compareLogs } from "./compare-logs";
export { copyEntry, moveEntry } from "./copy-entry";
export { followDamage, setAside, tellDamage, type Damage } from "./damage";
export { nameFromDisk, namesIn, onDisk, readFolderSync, renamePatiently, type FolderEntry } from "./disk-names";
export { realpath, realpathSync } from "./drive-path";
export {
  atomicWriteBeside,
  atomicWriteFile,
  atomicWriteFileSync,
  createFlushedFile,
  ensureFolder,
  flushFolder,
  flushFolderSync,
} from "./durable-write";
export { errorCode, isDiskFull } from "./error-code";
export { FileLockTimeout, whileFileLocked } from "./file-lock";
export { filesAt, measure, roomOf, statsOf, type Room } from "./files-at";
export { flushAll } from "./flush-all";
export { fittingName, isLeftByDesktop } from "./file-names";
export { assertPlainFile, fileStamp, hasContent, stampOf } from "./file-state";
export { hashFile } from "./hash-file";
export { createJsonDocument, DocumentRefusal, type JsonDocument } from "./json-document";
export { readLatestLines } from "./latest-lines";
export { leftRecords } from "./left-records";
export { createLineLog, type LineLog } from "./line-log";
export { endMoment, onceAMoment, stampOfMoment } from "./moment";
export { bringBeside, hasChangedCopy, openableCopy, type OpenableCopy } from "./openable-copy";
export { personalFolders } from "./personal-folders";
export { ensurePrivateFolder, temporaryFolder } from "./private-folder";
export { readPlainFile, readPlainFileSync } from "./plain-file";
export { flushPlaces, putInPlace } from "./put-in-place";
export { readBytes, readBytesAtOnce } from "./read-bytes";
export { createFolderReader, type FolderReader } from "./folder-reader";
export {
  DATA_VOLUME,
  isWithin,
  leadsAnywhere,
  realPathOf,
  realPathsOf,
  realPathsOfFew,
  stepsWithin,
} from "./real-path";
export { encodedAlone, separated, textOfRecord } from "./record-texts";
export { isReplacementName, removeFolder, replaceFolder, settleReplacements } from "./replace-folder";
export { PathOutsideError, resolveInside, resolveWithoutLinks } from "./resolve-inside";
export { isLink, LINK_MODE, makeLink, modeOf, readLink } from "./links";
export { anySpelling, folded, listedPath } from "./spelling";
export { watchFile } from "./watch-file";
export { writtenPath } from "./written-path";
