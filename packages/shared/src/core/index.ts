export * from "./connection-keys";
export * from "./families";
export * from "./frame-limits";
export * from "./protocol";
