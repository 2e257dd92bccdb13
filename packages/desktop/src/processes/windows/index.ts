export { createJob, type Job } from "./job";
export { registry, type Registry } from "./registry";
export { commandLineOf, listListeners, listWindowsProcesses, programsWithWindows } from "./table";
