export * from "./frontmatter";
export * from "./identity";
export * from "./manifest";
export * from "./skill-set";
export * from "./validate-manifest";
export * from "./version-order";
export { shownSkillDescription } from "./shown-description";
