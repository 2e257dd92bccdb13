export * from "./context-window";
export * from "./deepseek-names";
export { fallbackModelLabel } from "./fallback-label";
export * from "./limits";
export { DEFAULT_CONTEXT_WINDOW, DEFAULT_OUTPUT_LIMIT, LONG_CONTEXT_WINDOW } from "./limits-table";
export { matchesModel, modelName, type ModelRule } from "./model-name";
