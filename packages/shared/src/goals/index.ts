export * from "./controls";
export * from "./goal";
export * from "./lifecycle";
