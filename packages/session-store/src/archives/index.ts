/** ZIP archives that carry a person's work to another computer, plain or sealed with a pass phrase. */
export { openArchiveFile, type ArchiveFile } from "./archive-file";
export { ArchiveRefusal, portableName } from "./entry-names";
export { isSealed, SealError, unsealFile } from "./seal";
export { ArchiveSourceError, createZipWriter, type ArchivedFile, type ZipWriter } from "./zip-writer";
export { unpackArchive, type Unpacked } from "./zip-reader";
