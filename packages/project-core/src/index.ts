export * from "./planning-text";
export * from "./queries";
export * from "./task-events";
export * from "./task-text";
export * from "./verification";
