export * from "./copies";
export * from "./line";
