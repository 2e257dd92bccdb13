export * from "./runtime";
export * from "./chromium";
