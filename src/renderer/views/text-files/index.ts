export { ConflictQuestion } from "./conflict-question";
export { TextFileEditor } from "./text-file-editor";
export { TextFileList } from "./text-file-list";
export { formatFileSize, type TextFolder } from "./text-folder";
export { useTextFiles, type OpenTextFile, type TextFiles } from "./use-text-files";
