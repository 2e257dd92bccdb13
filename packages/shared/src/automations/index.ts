export * from "./describe";
export * from "./maintenance";
export * from "./schedule";
export * from "./values";
