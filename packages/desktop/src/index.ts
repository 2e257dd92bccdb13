export * from "./runtime";
export { movedInto, nearest } from "./areas";
export type * from "./devtools";
