export * from "./chart-option";
export * from "./chart-spec";
export * from "./chart-theme";
export * from "./chart-words";
