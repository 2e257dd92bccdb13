export * from "./content-hash";
export { seedDefaultSkills } from "./default-skills";
export * from "./patch-manifest";
export * from "./skill-files";
export * from "./skill-folder";
export * from "./source-mark";
export * from "./workspace-skills";
export * from "./global-skills";
export * from "./migration";
