export * from "./runtime";
export type * from "./devtools";
export type * from "./web-pages";
