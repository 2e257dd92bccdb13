export * from "./chat-tool-operations";
export * from "./connection-keys";
export * from "./domain-channels";
export * from "./frame-limits";
export * from "./resource-operations";
export * from "./scoped-names";
