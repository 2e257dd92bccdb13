export * from "./runtime";
export { nearest } from "./nearest";
export type * from "./devtools";
export type * from "./web-pages";
