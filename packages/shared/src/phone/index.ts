export * from "./endpoint";
export * from "./pairing-payload";
export { parseUrl } from "./parse-url";
export * from "./protocol";
