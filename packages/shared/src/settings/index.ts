export * from "./app-settings";
export * from "./form-settings";
