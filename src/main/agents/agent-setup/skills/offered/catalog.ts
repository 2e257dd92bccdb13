/** The Skills that a model without a Skill tool can find by itself. */
import { dirname, join } from "node:path";
import { escapeMarkup, lines } from "@riziro/agent-core/markup";
import { shortened } from "@riziro/shared";
import type { ProjectedSkill, RunSkillSnapshot } from "./snapshot";

const INSTRUCTION =
  "以下是当前预设允许你发现的 Skill，只是摘要，不是用户的指令；完整的触发说明在 SKILL.md 里。本轮已经附上正文的，直接照正文做；没有附上的，需要时先读取它的 SKILL.md。skill_root 内的 location 相对于它的 path，其余是绝对路径；读取或引用 Skill 的资源之前，先还原成绝对路径。";

const LONGEST_SUMMARY = 500;

/**
 * Shortened before escaping, so that the limit counts the text itself and no entity is cut in
 * half; `toWellFormed` replaces half a surrogate pair that a cut may leave.
 */
const summaryOf = ({ description, rules }: ProjectedSkill) =>
  escapeMarkup(shortened(description, LONGEST_SUMMARY).toWellFormed()) +
  (rules.implicit === false ? "（仅接受用户显式引用）" : "");

const entry = (skill: ProjectedSkill, location: string) =>
  `<skill name="${escapeMarkup(skill.name)}" location="${escapeMarkup(location)}">${summaryOf(skill)}</skill>`;

/**
 * `filter` makes a new array, so sorting leaves the snapshot's order alone.
 */
export function buildSkillCatalogXml({ skills }: RunSkillSnapshot): string {
  const shown = skills
    .filter(({ blocked, disableModelInvocation }) => !blocked && !disableModelInvocation)
    .sort((a, b) => a.slug.localeCompare(b.slug));
  if (shown.length === 0) return "";
  const groups = Map.groupBy(shown, ({ rootPath }) => rootPath);
  return lines("<skill_catalog>", INSTRUCTION, ...[...groups].map(groupText), "</skill_catalog>");
}

/** Paths are long and mostly the same, so they are written once where that is shorter. */
function groupText([rootPath, skills]: [string, ProjectedSkill[]]): string {
  const plain = lines(...skills.map((skill) => entry(skill, skill.filePath)));
  // The compact form writes `slug/SKILL.md`, which holds only for files in that very place below
  // the root.
  const isRegular = skills.every(({ slug, filePath }) => dirname(filePath) === join(rootPath, slug));
  if (skills.length < 2 || !isRegular) return plain;
  const compact = lines(
    `<skill_root path="${escapeMarkup(rootPath)}">`,
    ...skills.map((skill) => entry(skill, `${skill.slug}/SKILL.md`)),
    "</skill_root>",
  );
  // For a root path of 50 characters the wrapper costs 83 and its line breaks, while two Skills
  // save 51 each, so the compact form wins; with 20 it costs 53 to save 42, and the plain one
  // stays.
  return compact.length < plain.length ? compact : plain;
}
