export * from "./chat-file";
export * from "./scope";
export * from "./session-id";
export * from "./target";
