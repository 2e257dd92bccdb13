export * from "./command";
export * from "./controls";
export * from "./goal";
export * from "./lifecycle";
export * from "./limits";
export * from "./status-text";
