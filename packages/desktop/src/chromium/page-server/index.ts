export * from "./contract";
export { createPageServer } from "./server";
export { appOrigin, startAddress } from "./addresses";
