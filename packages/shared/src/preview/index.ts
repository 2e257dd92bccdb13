export * from "./capability";
export * from "./catalog";
export type { EndingsIn, HostReadEnding, OwnPageEnding } from "./specs";
export * from "./selection-report";
export * from "./viewer-theme";
