export * from "./contract";
export { createPageServer } from "./server";
