export * from "./deck-audit";
export * from "./deck-capability";
export * from "./deck-visual-plan";
export * from "./tool-descriptions";
