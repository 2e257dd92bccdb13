export * from "./formulas";
export * from "./layout";
export * from "./theme";
