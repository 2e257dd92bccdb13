/*
 * Pins down how a Markdown file's name and front matter become a Skill's slug, name and
 * description.
 */
import { expect, test, vi } from "vitest";
import { readImportedMarkdown, slugOf } from "./imported-markdown";

test("a file's name becomes a slug", () => {
  // Fixes the clock, because a name with nothing before .md gets a slug from the current time.
  vi.setSystemTime(1_700_000_000_000);
  expect(slugOf("My Notes.MD")).toBe("my-notes");
  expect(slugOf("code_review.v2.md")).toBe("code_review-v2");
  expect(slugOf(" .md")).toBe("imported-1700000000000");
  vi.useRealTimers();
});

test("Chinese names have slugs of their own, the same for the same name", () => {
  const slugs = ["周报.md", "月报.md", "周报 v2.md", "月报 v2.md"].map(slugOf);
  expect(new Set(slugs).size).toBe(4);
  expect(slugs).toEqual(["周报.md", "月报.md", "周报 v2.md", "月报 v2.md"].map(slugOf));
  // 周报 leaves only a hyphen, which is trimmed away, so the fallback word steps in; 周报 v2 keeps v2.
  for (const slug of slugs) expect(slug).toMatch(/^(imported|v2)-[a-z0-9]+$/);
});

test("name and description come from the front matter, else the name is the file's", () => {
  const text = "---\nname: 'Code Review'\ndescription: 审查\n---\n# 正文";
  expect(readImportedMarkdown("a.md", text)).toEqual({ slug: "a", name: "Code Review", description: "审查", text });
  expect(readImportedMarkdown("a.md", "# 正文")).toMatchObject({ name: "a", description: "" });
  // A non-ASCII title is kept as the name, since its slug would be unreadable.
  expect(readImportedMarkdown("月报 7.md", "# 正文").name).toBe("月报 7");
});
