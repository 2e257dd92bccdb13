export * from "./app-settings";
export * from "./form-settings";
export * from "./app-icons";
