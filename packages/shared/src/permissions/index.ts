export * from "./permission-mode";
