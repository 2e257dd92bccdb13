/*
 * Settles what a Skill is called and how it is described, taking each field from the first place
 * that has a value for it: the card, then the front matter, then a fallback. The result also
 * records where name, description and version came from, so a caller can tell a given value from a
 * filled-in one.
 */
import type { SkillFrontmatter } from "./frontmatter";
import type { SkillManifest } from "./manifest";

export interface SkillIdentity {
  /** The name of the Skill's folder; nothing that its files say changes it. */
  slug: string;
  /**
   * Present whenever the card gives a slug, even one equal to the folder's name.
   */
  declaredSlug?: string;
  name: string;
  displayName: string;
  description: string;
  version: string;
  sources: {
    name: "manifest" | "frontmatter" | "directory";
    description: "manifest" | "frontmatter" | "none";
    version: "manifest" | "frontmatter" | "default";
  };
}

const DEFAULT_SKILL_VERSION = "0.0.0";

/** Who a Skill is: its card has the first word, then its text, then its folder. */
export function resolveSkillIdentity(skill: {
  dirName: string;
  manifest?: SkillManifest | undefined;
  frontmatter: SkillFrontmatter;
}): SkillIdentity {
  const { dirName, manifest = {} as Partial<SkillManifest>, frontmatter } = skill;
  // Tests for truthiness just as the `||` chains below do, so an empty string counts as absent in
  // both. The two must change together, or `sources` would name a place that the value did not
  // come from.
  const sourceOf = <Default extends string>(key: "name" | "description" | "version", otherwise: Default) =>
    manifest[key] ? "manifest" : frontmatter[key] ? "frontmatter" : otherwise;
  const name = manifest.name || frontmatter.name || dirName;
  return {
    slug: dirName,
    ...(manifest.slug && { declaredSlug: manifest.slug }),
    name,
    displayName: manifest.interface?.displayName || name,
    description: manifest.description || frontmatter.description || "",
    version: manifest.version || frontmatter.version || DEFAULT_SKILL_VERSION,
    sources: {
      name: sourceOf("name", "directory"),
      description: sourceOf("description", "none"),
      version: sourceOf("version", "default"),
    },
  };
}
