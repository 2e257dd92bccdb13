export * from "./describe";
export * from "./schedule";
export * from "./values";
