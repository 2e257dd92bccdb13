export * from "./endpoint";
export * from "./pairing-payload";
export { parseUrl } from "../parse-url";
export * from "./ports";
export * from "./protocol";
