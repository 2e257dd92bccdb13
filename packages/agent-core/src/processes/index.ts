export { endLeftRunning } from "./left-running";
export { describeProcesses, isSameProcess } from "./process-details";
export { createProcessGuard, type ProcessGuard, type ProcessScope } from "./process-guard";
export { readProcessTable, type ProcessEntry } from "./process-table";
export { membersOf, sweep, type SweepEnd } from "./sweep";
export { bytesWrittenBy, type WrittenBytes } from "./written-bytes";
