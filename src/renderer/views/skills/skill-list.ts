/** Rules for the list of a workspace's Skills: its own ones, and the global ones as it sees them. */
import type { WorkspaceSkill } from "@riziro/shared/messages";

export const isOwn = ({ workspaceSkillId }: WorkspaceSkill) => workspaceSkillId !== undefined;

/** Several entries may share a slug; the key tells them apart. */
export const keyOf = (skill: WorkspaceSkill) =>
  isOwn(skill) ? `workspace:${skill.workspaceSkillId}` : `global:${skill.sourceSkillId}`;

/** What the page calls `skill` once it is on, while another one with its name is on too. */
export const rivalOf = (skills: readonly WorkspaceSkill[], skill: WorkspaceSkill) =>
  skills.find((other) => other.enabled && other.slug === skill.slug && keyOf(other) !== keyOf(skill));

export function matches({ name, slug, description = "" }: SearchedText, search: string): boolean {
  return `${name} ${slug} ${description}`.toLowerCase().includes(search.trim().toLowerCase());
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
