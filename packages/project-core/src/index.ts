export * from "./delegated-tasks";
export * from "./planning-text";
export * from "./queries";
export * from "./task-calls";
export * from "./task-events";
export * from "./task-history";
export * from "./task-status";
export * from "./task-text";
