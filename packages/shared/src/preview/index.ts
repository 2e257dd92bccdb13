export * from "./capability";
export * from "./catalog";
export * from "./selection-report";
export * from "./viewer-theme";
