export { environmentToShow } from "./environment-to-show";
export { endTreesNow, hasTree } from "./end-tree";
export { findProgram, tarProgram, windowsProgram, type Environment } from "./find-program";
export { createOutputTranslator, decodeCommandOutput } from "./output-text";
export { runProcess, type Interruption, type ProcessResult, type RunOptions } from "./run-process";
export { startDetached, type DetachedOptions } from "./start-detached";
export {
  startProcess,
  type OwnedProcess,
  type ProcessExit,
  type ProcessPlace,
  type StartOptions,
} from "./start-process";
export { commandLineOf, createJob, listListeners, listWindowsProcesses, type Job } from "./windows";
