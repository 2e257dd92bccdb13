export { allowedExpansions } from "./formula-limits";
export * from "./formulas";
export * from "./layout";
export * from "./theme";
