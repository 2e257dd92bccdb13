export { ConflictQuestion } from "./conflict-question";
export { TextFileEditor } from "./text-file-editor";
export { TextFileList } from "./text-file-list";
export { type TextFolder } from "./text-folder";
export { useTextFiles, type OpenTextFile } from "./use-text-files";
