export { environmentToShow } from "./environment-to-show";
export { endTreesNow, hasTree } from "./end-tree";
export { findProgram, powershellProgram, tarProgram, windowsProgram, type Environment } from "./find-program";
export { createOutputTranslator, decodeCommandOutput } from "./output-text";
export { runProcess, type ProcessResult } from "./run-process";
export { startDetached } from "./start-detached";
export { startProcess, type OwnedProcess, type ProcessPlace, type StartOptions } from "./start-process";
export {
  commandLineOf,
  createJob,
  listListeners,
  listWindowsProcesses,
  programsWithWindows,
  registry,
  type Job,
  type Registry,
} from "./windows";
