export { createDocumentReader, type DocumentReader } from "./document-reader";
export { documentExtensions } from "./document-types";
