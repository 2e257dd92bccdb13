export * from "./content-hash";
export { seedDefaultSkills, type DefaultSkillPlaces } from "./default-skills";
export * from "./patch-manifest";
export { RENAMED_DEFAULT_SKILLS } from "./renamed-skills";
export * from "./skill-files";
export * from "./skill-folder";
export * from "./source-mark";
export * from "./workspace-skills";
export * from "./global-skills";
