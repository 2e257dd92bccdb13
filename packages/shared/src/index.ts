export * from "./core-target";
export * from "./messages";
export { isRecord } from "./is-record";
