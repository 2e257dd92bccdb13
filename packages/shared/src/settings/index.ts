export * from "./app-settings";
