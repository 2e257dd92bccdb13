/** The shipped Skills, as copies of earlier versions are compared with them. */
import { toSlugKey } from "@riziro/shared/paths";
import { fingerprintSkillContent } from "../content-hash";
import type { GlobalSkills } from "../global-skills";
import { RENAMED_DEFAULT_SKILLS } from "../renamed-skills";

interface BuiltinCandidate {
  skillId: string;
  version: string;
  fingerprint: string;
}

export type BuiltinCandidates = Awaited<ReturnType<typeof readBuiltinCandidates>>;

export async function readBuiltinCandidates(globals: GlobalSkills, renamed = RENAMED_DEFAULT_SKILLS) {
  const bySlug = new Map<string, BuiltinCandidate>();
  for (const { skillId, slug, version, type, path } of globals.list()) {
    if (type !== "builtin-meta") continue;
    bySlug.set(toSlugKey(slug), { skillId, version, fingerprint: await fingerprintSkillContent(path) });
  }
  const currentSlug = (name: string) => renamed.find(([former]) => former === name)?.[1] ?? name;
  return {
    currentSlug,
    /** Also by a name that the Skill had once. */
    of: (name: string | undefined) => (name ? bySlug.get(toSlugKey(currentSlug(name))) : undefined),
  };
}
