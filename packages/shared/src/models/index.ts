export * from "./context-window";
export * from "./deepseek-names";
export * from "./limits";
export { DEFAULT_CONTEXT_WINDOW, DEFAULT_OUTPUT_LIMIT, LONG_CONTEXT_WINDOW, type ModelLimits } from "./limits-table";
export { matchesModel, modelName, normalizeModelId, type ModelRule } from "./model-name";
