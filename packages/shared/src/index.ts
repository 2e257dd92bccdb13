export * from "./core";
export * from "./messages";
