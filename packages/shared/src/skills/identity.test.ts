/*
 * Pins the three steps that give a Skill its identity: reading the front matter of its text,
 * choosing between card, text and folder for each field, and ordering versions. The front matter
 * cases compare the whole result, so a key that should have been dropped fails them as much as one
 * that is missing.
 */
import { expect, test } from "vitest";
import { isNewerSkillVersion, parseFrontmatterFields, resolveSkillIdentity, type SkillFrontmatter } from ".";

/**
 * The body repeats a `name:` line after the closing fence, so a parser that reads on past the
 * fence returns a wrong name and fails.
 */
const skill = (...lines: string[]) => ["---", ...lines, "---", "", "# 正文", "name: 不是这个"].join("\n");

test.each<[what: string, text: string, fields: SkillFrontmatter]>([
  ["quotes", skill(`name: "周报"`, "version: '1.0.0'"), { name: "周报", version: "1.0.0" }],
  ["a colon in the value", skill("description: Use when: 写周报"), { description: "Use when: 写周报" }],
  [
    "a folded text",
    skill("description: >", "  第一行", "  第二行", "name: a"),
    { description: "第一行 第二行", name: "a" },
  ],
  ["a text with lines", skill("description: |-", "  第一行", "", "  第三行"), { description: "第一行\n\n第三行" }],
  ["other keys, comments and empty values", skill("license: MIT", "# name: b", "  name: c", "name:", "no colon"), {}],
  ["a byte order mark and Windows lines", `\uFEFF${skill("name: a")}`.replaceAll("\n", "\r\n"), { name: "a" }],
  ["no front matter", "# 标题\nname: a", {}],
  ["front matter that never ends", "---\nname: a\n", {}],
])("front matter with %s", (_, text, fields) => {
  expect(parseFrontmatterFields(text)).toEqual(fields);
});

test("the card has the first word, then the text, then the folder", () => {
  const frontmatter = { name: "文", description: "正文的描述", version: "1.0.0" };
  // This card has no description, so that field alone falls through to the front matter. Its slug
  // differs from the folder's name and may show up only as `declaredSlug`.
  const manifest = { schemaVersion: 1, slug: "other", name: "卡", version: "2.0.0" };
  expect(resolveSkillIdentity({ dirName: "report", manifest, frontmatter })).toEqual({
    slug: "report",
    declaredSlug: "other",
    name: "卡",
    displayName: "卡",
    description: "正文的描述",
    version: "2.0.0",
    sources: { name: "manifest", description: "frontmatter", version: "manifest" },
  });
  expect(resolveSkillIdentity({ dirName: "report", frontmatter: {} })).toEqual({
    slug: "report",
    name: "report",
    displayName: "report",
    description: "",
    version: "0.0.0",
    sources: { name: "directory", description: "none", version: "default" },
  });
});

test("versions in their order", () => {
  // Each entry is newer than those before it: numeric labels compare as numbers (2 before 10) and
  // come before words, and a pre-release comes before its release.
  const ascending = [
    "0.0.0",
    "0.9.9",
    "1.0.0-2",
    "1.0.0-10",
    "1.0.0-beta",
    "1.0.0-beta.1",
    "1.0.0",
    "1.2",
    "v1.10.0",
    "2",
  ];
  for (const [index, version] of ascending.entries()) {
    for (const [other, compared] of ascending.entries()) {
      // Every pair is compared both ways round and with itself, so equal versions must not count
      // as newer.
      expect(isNewerSkillVersion(version, compared), `${version} after ${compared}`).toBe(index > other);
    }
  }
});
