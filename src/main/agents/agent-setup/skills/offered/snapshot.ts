/** Which Skills one turn may use. It is settled before the turn, and holds for all that is said to it. */
import { isMcpServerAllowed, isToolDisabled, type AgentPresetPolicy } from "@riziro/shared/presets";
import { toSlugKey } from "@riziro/shared/paths";
import type { SkillFacts } from "./skill-facts";

/**
 * Judges each Skill against one turn's policy and callable tools, and gives back a frozen result.
 * evaluateProjectedSkills takes the first reason it finds in a fixed order: denied by the preset,
 * then the Skill's own fault, then a need that missingNeedOf sees unmet. Blocked Skills stay in
 * the list with their reason, while allowedSlugs holds just the others.
 */
export type BlockedReason =
  "preset-denied" | NonNullable<SkillFacts["fault"]> | "tool-group-disabled" | "mcp-unavailable" | "tool-unavailable";

export interface ProjectedSkill extends Readonly<Omit<SkillFacts, "fault">> {
  readonly blocked?: BlockedReason;
}

export interface RunSkillSnapshot {
  readonly skills: readonly ProjectedSkill[];
  readonly allowedSlugs: readonly string[];
}

interface SkillCircumstances {
  policy: AgentPresetPolicy;
  /** All that the turn can call, with or without the server's name in front. */
  toolNames: readonly string[];
  callableServerName(name: string): string;
}

export function evaluateProjectedSkills(
  facts: readonly SkillFacts[],
  circumstances: SkillCircumstances,
): RunSkillSnapshot {
  // Without a list in the policy this is no set and denies nothing; an empty list makes an empty
  // set and denies every Skill.
  const allowed =
    circumstances.policy.allowedSkillSlugs && new Set(circumstances.policy.allowedSkillSlugs.map(toSlugKey));
  const skills = facts.map(({ fault, ...skill }): ProjectedSkill => {
    const isDenied = allowed?.has(toSlugKey(skill.slug)) === false;
    const blocked = isDenied ? "preset-denied" : (fault ?? missingNeedOf(skill, circumstances));
    return Object.freeze(blocked ? { ...skill, description: "", blocked } : skill);
  });
  return Object.freeze({
    skills: Object.freeze(skills),
    allowedSlugs: Object.freeze(skills.flatMap(({ slug, blocked }) => (blocked ? [] : slug))),
  });
}

function missingNeedOf(
  { rules }: Pick<SkillFacts, "rules">,
  { policy, toolNames, callableServerName }: SkillCircumstances,
): BlockedReason | undefined {
  const { requiredToolGroups = [], requiredMcpServers = [], requiredTools = [] } = rules;
  if (requiredToolGroups.some((id) => policy.disabledToolGroups.includes(id))) return "tool-group-disabled";
  // The closing underscores matter: a server callable as `git` looks for `mcp__git__`, which
  // `mcp__github__search` does not begin with.
  const isLoaded = (server: string) =>
    isMcpServerAllowed(policy, server) &&
    toolNames.some((name) => name.startsWith(`mcp__${callableServerName(server)}__`));
  if (!requiredMcpServers.every(isLoaded)) return "mcp-unavailable";
  return requiredTools.every((tool) => isToolAvailable(tool, { policy, toolNames })) ? undefined : "tool-unavailable";
}

/**
 * The lazy match stops at the first `__` after the server: `mcp__docs__find__all` becomes
 * `find__all`.
 */
const shortName = (tool: string) => tool.replace(/^mcp__.+?__/, "");

/** Skills name a tool by its last part, whichever server offers it. */
function isToolAvailable(tool: string, { policy, toolNames }: Partial<SkillCircumstances>): boolean {
  // The policy is asked about the full name, so a tool disabled on one server can still be had
  // from another.
  return (
    toolNames?.some((name) => shortName(name) === shortName(tool) && !(policy && isToolDisabled(policy, name))) ?? false
  );
}
