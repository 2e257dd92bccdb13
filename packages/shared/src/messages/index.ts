export * from "./row";
export * from "./catalog";
export * from "./desktop-api";
export type * from "./types";
