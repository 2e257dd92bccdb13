/*
 * Checks that values written into front matter read back unchanged, and that patching leaves the
 * other lines alone.
 */
import { expect, test } from "vitest";
import { composeSkillMd, parseFrontmatterFields, patchSkillMdFrontmatter, splitFrontmatter, withFrontmatter } from ".";

test.each([
  "周报",
  "Use when: 写周报 # 每周五",
  `他说"好"`,
  `it's "both"`,
  "true",
  "- 第一",
  "第一行\n第二行\t\\n",
  " 两边有空格 ",
  "@所有人",
  "第一段\u2028第二段",
  "",
])("%j is one line of front matter and reads back", (value) => {
  const text = composeSkillMd({ name: value, description: value, version: "1.0.0" }, "# 正文");
  // Skips the opening dashes, the name and the description. A value that spilled over into a
  // second line would shift what follows.
  expect(text.split(/[\n\u2028]/).slice(3)).toEqual(["version: '1.0.0'", "---", "", "# 正文"]);
  // An empty value is not reported by the parser, hence the defaults.
  const { name = "", description = "" } = parseFrontmatterFields(text);
  expect([name, description]).toEqual([value, value]);
});

/**
 * The license is no key that the parser knows, yet it must survive. The blank lines above the body
 * are lost whenever the text is patched.
 */
const skill = "---\nlicense: MIT\ndescription: |\n  旧的\n  两行\nname: a\n---\n\n\n# 正文\n";

test.each([
  [
    "the name alone",
    { name: "b: c" },
    "---\nlicense: MIT\ndescription: |\n  旧的\n  两行\nname: 'b: c'\n---\n# 正文\n",
  ],
  [
    "a description of several lines",
    { description: "新" },
    "---\nlicense: MIT\ndescription: 新\nname: a\n---\n# 正文\n",
  ],
  ["the body", { body: "\n新" }, "---\nlicense: MIT\ndescription: |\n  旧的\n  两行\nname: a\n---\n\n新"],
])("changing %s keeps the rest", (_, changes, expected) => {
  expect(patchSkillMdFrontmatter(skill, changes)).toBe(expected);
});

test("what is missing is added, and a text without front matter stays", () => {
  // A missing name goes to the top, other missing fields to the end.
  expect(patchSkillMdFrontmatter("---\nlicense: MIT\n---\n正文", { name: "a", description: "b" })).toBe(
    "---\nname: a\nlicense: MIT\ndescription: b\n---\n正文",
  );
  // Without front matter even the new body is ignored.
  expect(patchSkillMdFrontmatter("# 正文\n", { name: "a", body: "b" })).toBe("# 正文\n");
  // Below an empty block, three dashes are a line across the page.
  expect(withFrontmatter("---\n---\n# 正文\n\n---\n", { name: "a" })).toBe("---\nname: a\n---\n# 正文\n\n---\n");
  expect(splitFrontmatter("\uFEFF# 正文\n")).toEqual({ frontmatter: null, body: "# 正文\n" });
});

test("a value may go on in the lines below, and any text can be given fields", () => {
  // Lines are joined with a space before quotes are removed, so a quoted text may begin and end on
  // different lines.
  const text = "---\ndescription: 整理表格，\n  并写总结\nname:\n  'a\n  b'\n---\n";
  expect(parseFrontmatterFields(text)).toEqual({ description: "整理表格， 并写总结", name: "a b" });
  expect(withFrontmatter("# 正文\n", { name: "a", version: "1.0.0" })).toBe(
    "---\nname: a\nversion: '1.0.0'\n---\n\n# 正文\n",
  );
  // Patching adds no blank line before the body, whereas newly made front matter gets one.
  expect(withFrontmatter("---\nname: a\n---\n正文", { version: "2.0.0" })).toBe(
    "---\nname: a\nversion: '2.0.0'\n---\n正文",
  );
});
