/** What the person is told when their agent does without a Skill that they have named. */
import type { SkillDiagnostic } from "./references";
import type { SkillFacts } from "./skill-facts";
import type { RunSkillSnapshot } from "./snapshot";

/** What keeps a Skill from every agent, whatever the turn is like. */
export const faultTexts: Record<NonNullable<SkillFacts["fault"]>, string> = {
  unreadable: "它的文件无法读取，或者没有写描述或使用说明",
  "invalid-routing": "它的 SKILL.json 或 riziro-routing.json 有错误",
};

const reasons: Record<SkillDiagnostic["code"], string | undefined> = {
  ...faultTexts,
  "preset-denied": "当前预设不允许使用它",
  "tool-group-disabled": "当前预设关闭了它需要的能力",
  "tool-unavailable": "它需要的工具现在不可用",
  "mcp-unavailable": "它需要的 MCP 服务器没有连接，或当前预设不允许使用",
  "not-found": "这个工作区里没有它，或者它已停用，或者还在等你允许",
  ambiguous: "有几个 Skill 同名，请改用文件夹名",
  // The agent reads it by itself.
  "budget-deferred": undefined,
};

export function skillNotice(
  diagnostics: readonly SkillDiagnostic[],
  { skills }: Pick<RunSkillSnapshot, "skills">,
): string | undefined {
  const told = diagnostics.flatMap(({ slug, code }) => {
    const name = skills.find((skill) => skill.slug === slug)?.name ?? slug;
    return reasons[code] ? `Skill「${name}」没有加载：${reasons[code]}` : [];
  });
  return told.length > 0 ? `${told.join("；")}。` : undefined;
}
