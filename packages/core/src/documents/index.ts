export { createDocumentReader, type DocumentPreview, type DocumentReader } from "./document-reader";
export { documentExtensions } from "./document-types";
export { encodingOfText, type TextEncoding } from "./plain-text";
