export { changeMemoryTopic, globalMemoryFolder, type MemoryTopic } from "./global-memory-folder";
export { openMemoryFilesAtom } from "./requested-file";
