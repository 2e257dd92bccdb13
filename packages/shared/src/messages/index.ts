export * from "./row";
export * from "./catalog";
export * from "./desktop-api";
export * from "./not-yet-built";
export type * from "./types";
