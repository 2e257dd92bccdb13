/*
 * Checks how messages are routed to Skills, how routing rules are validated and moved into cards,
 * and what the linter reports. The routing cases call plain functions on text in the form that
 * `normalized` gives, which those functions expect. The migration and lint cases work on folders
 * made by `writeSkills` and address them by position, so the order of the entries must match the
 * expected arrays. The last case also replaces PATH and puts it back when it ends.
 */
import { chmodSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { lintSkill } from "./lint";
import { isExcluded, normalized, resolveSkillRoutingReason } from "./routing";
import { migrateRoutingSidecar } from "./routing-migration";
import { validateSkillRoutingRules } from "./routing-rules";
import { skillText, writeSkills } from "./test-skills";

// Empty rules are passed, so these rows test the built-in patterns alone. Small changes flip the
// result: the excel row fails because no word in it asks for an action, and "写技能卡片" fails because
// it asks for a card and not for a Skill.
test.each([
  ["skill-creator", "帮我写一个新技能", "skill-creation"],
  ["skill-creator", "帮我写技能卡片", undefined],
  ["skill-creator", "不要创建技能", undefined],
  ["code-standards", "帮我修复 adapter.ts 的 bug", "code-task"],
  ["code-standards", "只分析，不要改代码", undefined],
  ["pdf", "PDF 导出", "pdf-artifact"],
  ["pdf", "不要 PDF", undefined],
  ["docx", "总结这份 报告.docx", "word-artifact"],
  ["agent-collaboration", "让多个 Agent 一起检查", "parallel-task"],
  ["automation", "每天汇总，请设计一个一次性的", undefined],
  ["xlsx", "昨天的 excel 呢", undefined],
  ["pptx", "做一份初二物理的课件", "presentation-artifact"],
  ["pptx", "用上周的数据做一份 PPT，不要用模板", "presentation-artifact"],
  ["pptx-template", "用上周的数据做一份 PPT", undefined],
  ["pptx-template", "照着学校模板.pptx 做一份家长会的课件", "presentation-artifact"],
  ["pptx", "照着学校模板.pptx 做一份家长会的课件", undefined],
])("%s for %s: %s", (slug, message, reason) =>
  expect(resolveSkillRoutingReason(slug, normalized(message), {})).toBe(reason),
);

test("a person's own words route a Skill, whole ones and of any width", () => {
  // "mine" has no built-in entry, so the results rest on these lists. "capital" holds "api" at
  // index 1, but the letters on both sides rule it out. The last message has a keyword and an
  // excluded word, and the exclusion wins.
  const rules = { keywords: ["api", "周会"], excludeKeywords: ["草稿"] };
  const reasons = ["看看 ＡＰＩ", "capital", "准备周会", "周会的草稿"].map((message) =>
    resolveSkillRoutingReason("mine", normalized(message), rules),
  );
  expect(reasons).toEqual(["configured-keyword", undefined, "configured-keyword", undefined]);
  expect(isExcluded("mine", "周会", { ...rules, implicit: false })).toBe(true);
});

// A string as the result is the expected error text, an object the cleaned rules. In the first row
// items are trimmed, the duplicate falls away and the unknown key is dropped.
test.each([
  [{ keywords: [" a ", "a", "b"], other: 1 }, { keywords: ["a", "b"] }],
  [[], "路由配置应为对象"],
  [{ implicit: "no" }, "路由配置 implicit 应为布尔值"],
  [{ keywords: Array.from({ length: 101 }, String) }, "路由配置数组无效"],
  [{ requiredTools: [" "] }, "路由配置数组无效"],
  [{ requiredToolGroups: ["nothing"] }, "未知能力组"],
])("rules %j", (value, result) => {
  if (typeof result === "string") expect(() => validateSkillRoutingRules(value)).toThrow(result);
  else expect(validateSkillRoutingRules(value)).toEqual(result);
});

test("the rules of older Skills move into their cards, or stay where they are", async () => {
  const rules = JSON.stringify({ keywords: ["周会"], requiredTools: ["Read"] });
  const card = { schemaVersion: 1, triggers: { keywords: ["例会"] }, dependencies: { tools: ["Bash"] } };
  // In order: no rules file, one without a card, one beside a valid card, one beside a broken
  // card, and a rules file that is itself unusable.
  const { folders } = writeSkills({
    plain: skillText("甲"),
    old: { "riziro-routing.json": rules },
    both: { "riziro-routing.json": rules, "SKILL.json": JSON.stringify(card) },
    broken: { "riziro-routing.json": rules, "SKILL.json": "{" },
    wrong: { "riziro-routing.json": "[]" },
  });
  const outcomes = [];
  for (const folder of folders) outcomes.push(await migrateRoutingSidecar(folder));
  expect(outcomes).toEqual(["none", "migrated", "migrated", "kept", "kept"]);
  const cardOf = (place: number) => JSON.parse(readFileSync(join(folders[place]!, "SKILL.json"), "utf8")) as unknown;
  expect(cardOf(1)).toMatchObject({ triggers: { keywords: ["周会"] }, dependencies: { tools: ["Read"] } });
  expect(cardOf(2)).toMatchObject({ triggers: { keywords: ["例会"] }, dependencies: { tools: ["Read", "Bash"] } });
  // A kept folder must look as it did before: the broken card keeps its text, and no card is left
  // behind where there was none.
  expect(readFileSync(join(folders[3]!, "SKILL.json"), "utf8")).toBe("{");
  expect(existsSync(join(folders[4]!, "SKILL.json"))).toBe(false);
});

test("what could keep a Skill from being found is told", () => {
  const long = "整理每周的进展，写成给团队看的周报。Use when: 用户要写周报、周总结";
  const manifest = (fields: object) => JSON.stringify({ schemaVersion: 1, ...fields });
  const { folders } = writeSkills({
    good: skillText(long),
    short: {
      "SKILL.md": skillText("画流程图"),
      "SKILL.json": manifest({ triggers: { keywords: ["图表", "流程图"] } }),
    },
    words: { "SKILL.md": skillText(long), "SKILL.json": manifest({ slug: "other", triggers: { keywords: ["周报"] } }) },
    quiet: { "SKILL.md": skillText(long), "SKILL.json": manifest({ policy: { implicit: false }, colour: 1 }) },
    needy: {
      "SKILL.md": skillText(long),
      "SKILL.json": manifest({
        dependencies: { tools: ["WebSearch", "WebSerch"], commands: ["git", "no-such-program"] },
      }),
    },
  });
  const codes = folders.map((path) =>
    lintSkill({ path, slug: basename(path).replace("folder-of-", "") }).map(({ code }) => code),
  );
  // `toEqual` compares order as well, so the linter has to report its findings in this sequence.
  expect(codes).toEqual([
    ["manifest-missing", "keywords-missing"],
    ["description-too-short", "description-no-usage-marker", "keywords-deprecated", "triggers-in-manifest"],
    ["manifest-slug-mismatch", "keywords-deprecated", "keywords-redundant"],
    ["manifest-unknown-field"],
    ["keywords-missing", "dependency-command-missing"],
  ]);
  // The description 画流程图 contains 流程图 but not 图表, hence the count of 1.
  expect(lintSkill({ path: folders[1]!, slug: "short" }).at(-1)!.message).toContain(
    "有 1 个词表词描述里没写（如 图表）",
  );
});

test("a Skill that needs Python finds it under the name that it has on Windows", () => {
  const { folders } = writeSkills({
    office: {
      "SKILL.md": skillText("改表格"),
      "SKILL.json": JSON.stringify({ schemaVersion: 1, dependencies: { commands: ["python3"] } }),
      [process.platform === "win32" ? "python.exe" : "python"]: "",
    },
  });
  const [path] = folders as [string];
  for (const name of readdirSync(path)) chmodSync(join(path, name), 0o755);
  // PATH now holds just this folder, so a python3 installed on the machine cannot make the test
  // pass.
  vi.stubEnv("PATH", path);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(lintSkill({ path, slug: "office" }).map(({ code }) => code)).not.toContain("dependency-command-missing");
});
