export * from "./audit";
export * from "./capability";
export * from "./visual-plan";
