export * from "./capability";
export * from "./catalog";
export { SPECS } from "./specs";
export * from "./viewer-theme";
