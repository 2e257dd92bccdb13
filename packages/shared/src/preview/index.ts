export * from "./capability";
export * from "./catalog";
export * from "./selection-report";
export { SPECS } from "./specs";
export * from "./viewer-theme";
