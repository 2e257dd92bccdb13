/** What a Skill's files say of it, whoever may use it. */
import { dirname, join } from "node:path";
import { describeSkill } from "@riziro/storage/skills";
import { toSlugKey } from "@riziro/shared/paths";
import { skillManifestToRoutingHints } from "@riziro/shared/skills";
import { builtinRulesOf } from "./routing";
import { combineRoutingRules, readRoutingFile, type SkillRoutingRules } from "./routing-rules";
import { readSkillHeader, resolveSkillFileWithinBudget, SKILL_READ_BUDGET } from "./skill-text";

/** The folder of a global Skill is not named after it. */
export interface SkillPlace {
  slug: string;
  path: string;
}

export interface SkillFacts {
  slug: string;
  name: string;
  description: string;
  filePath: string;
  /** The folder that holds the Skill's folder. */
  rootPath: string;
  /** Only the person may bring it into a turn. */
  disableModelInvocation: boolean;
  rules: SkillRoutingRules;
  fault?: "unreadable" | "invalid-routing";
}

/** Never rejects: a Skill that cannot be used says why. */
export async function readSkillFacts({ slug, path: folder }: SkillPlace): Promise<SkillFacts> {
  const filePath = join(folder, "SKILL.md");
  const rootPath = dirname(folder);
  const { name, description, manifest, issues, sources } = describeSkill(folder);
  const builtin = builtinRulesOf(toSlugKey(slug));
  const facts = {
    slug,
    name: sources.name === "directory" ? slug : name,
    description: description.trim(),
    filePath,
    rootPath,
  };
  try {
    // The folder itself may be the person's link to one that lies elsewhere.
    const { path } = await resolveSkillFileWithinBudget(folder, filePath, SKILL_READ_BUDGET);
    const header = await readSkillHeader(path);
    if (!facts.description) throw new Error("no description");
    const disableModelInvocation = /^disable-model-invocation[ \t]*:[ \t]*true[ \t]*(?:#.*)?$/im.test(header);
    const rules = await rulesOf(folder, builtin, skillManifestToRoutingHints(manifest));
    if (!rules || issues.some(({ severity }) => severity === "error")) {
      return { ...facts, disableModelInvocation, rules: builtin, fault: "invalid-routing" };
    }
    return { ...facts, disableModelInvocation, rules };
  } catch {
    return { ...facts, disableModelInvocation: false, rules: builtin, fault: "unreadable" };
  }
}

async function rulesOf(folder: string, builtin: SkillRoutingRules, ofCard: SkillRoutingRules) {
  try {
    return combineRoutingRules(builtin, await readRoutingFile(folder), ofCard);
  } catch {
    return undefined;
  }
}
