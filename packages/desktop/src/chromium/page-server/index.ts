export * from "./contract";
export { createPageServer } from "./server";
export { startAddress } from "./addresses";
