export * from "./core-target";
export * from "./messages";
