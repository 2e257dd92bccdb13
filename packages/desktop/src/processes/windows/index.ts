export { createJob, type Job } from "./job";
export { commandLineOf, listListeners, listWindowsProcesses, type WindowsProcess } from "./table";
