export { createJob, type Job } from "./job";
export { commandLineOf, listListeners, listWindowsProcesses } from "./table";
