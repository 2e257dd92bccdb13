export { createDocumentReader, type DocumentPreview, type DocumentReader } from "./document-reader";
export { documentExtensions } from "./document-types";
