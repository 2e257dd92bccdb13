/** Rules for the list of a workspace's Skills: its own ones, and the global ones as it sees them. */
import type { OtherWorkspaceSkills, WorkspaceSkill } from "@riziro/shared/messages";
import { hasAllWords } from "../../ui/option";

type Identity = Pick<WorkspaceSkill, "workspaceSkillId" | "sourceSkillId">;

export const isOwn = ({ workspaceSkillId }: Identity) => workspaceSkillId !== undefined;

/** Several entries may share a slug; the key tells them apart. */
export const keyOf = (skill: Identity) =>
  isOwn(skill) ? `workspace:${skill.workspaceSkillId}` : `global:${skill.sourceSkillId}`;

/** Another Skill of this name that is on too. Of a global Skill and its copy the host keeps only one on. */
export const rivalOf = (skills: readonly WorkspaceSkill[], skill: WorkspaceSkill) =>
  skills.find(
    (other) =>
      other.enabled &&
      other.slug === skill.slug &&
      keyOf(other) !== keyOf(skill) &&
      (other.sourceSkillId === undefined || other.sourceSkillId !== skill.sourceSkillId),
  );

export function matches({ name, slug, description = "" }: SearchedText, search: string): boolean {
  return hasAllWords([name, slug, description].join("\n\n"), search);
}
type SearchedText = { name: string; slug: string; description?: string | undefined };

/** In the order of the page. */
export function sectionsOf(skills: readonly WorkspaceSkill[]) {
  return [
    { title: "工作区 Skills", skills: skills.filter(isOwn) },
    { title: "全局 Skills", skills: skills.filter((skill) => !isOwn(skill) && !isBuiltin(skill)) },
    { title: "元 Skills", skills: skills.filter((skill) => !isOwn(skill) && isBuiltin(skill)) },
  ].filter((section) => section.skills.length > 0);
}

export const isBuiltin = ({ sourceSkillType }: Pick<WorkspaceSkill, "sourceSkillType">) =>
  sourceSkillType === "builtin-meta";

/** What other workspaces have and this one does not. */
export function importable(groups: readonly OtherWorkspaceSkills[], installed: readonly { slug: string }[]) {
  const known = new Set(installed.map(({ slug }) => slug));
  return groups
    .map((group) => ({ ...group, skills: group.skills.filter(({ slug }) => !known.has(slug)) }))
    .filter(({ skills }) => skills.length > 0);
}
