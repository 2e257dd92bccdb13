/** ZIP archives that carry a person's work to another computer, plain or sealed with a pass phrase. */
export { openArchiveFile, removeUnfinishedArchives } from "./archive-file";
export { ArchiveRefusal, createPortableNames, decodeEntryName, NAME_IS_UTF8, portableName } from "./entry-names";
export { isSealed, unsealFile } from "./seal";
export { startPackingThreads, type PackingThreads } from "./packing-threads";
export type { ArchivedFile } from "./small-files";
export { createZipWriter, type ZipWriter } from "./zip-writer";
export { unpackArchive, type Unpacked } from "./zip-reader";
