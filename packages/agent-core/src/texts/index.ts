/**
 * What agents of every runtime can do with a person's files beside plain UTF-8: read and search old Chinese texts, edit
 * them as they are, and read the words of documents.
 */
export { changesBetween, LONGEST_COMPARED_BYTES } from "./changes-between";
export { DOCUMENT_NOTE, extractWords, hasCodedWords, LEGIBLE_DOCUMENTS, type ExtractText } from "./documents";
export { decodedText, encodingNote, encodingOfFile, readLines } from "./encoding";
export { editTextFile, textIn, withBreaksOf } from "./edit-text-file";
export { createSearch, IN_GBK, inOtherFiles, mayStandInGbk } from "./search";
