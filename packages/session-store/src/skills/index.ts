export { seedDefaultSkills, type DefaultSkillPlaces } from "./default-skills";
export { patchSkillManifest, readSkillManifestForPatch, type SkillManifestPatchResult } from "./patch-manifest";
export { RENAMED_DEFAULT_SKILLS } from "./renamed-skills";
export {
  parseSkillMdFrontmatter,
  parseSkillVersion,
  readSkillManifest,
  type SkillManifestReading,
} from "./skill-files";
export { hashDirectoryContent } from "./skill-folder";
