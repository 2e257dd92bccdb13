export * from "./endpoint";
export * from "./pairing-payload";
export * from "./protocol";
