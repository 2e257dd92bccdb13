/*
 * Pins down how the profile documents are read and written, with whole texts as expectations
 * because the untouched lines matter as much as the changed ones. The cases cover single values
 * below headings, free text, marked and handwritten lists, and the activity grid.
 */
import { expect, test } from "vitest";
import { buildActivityGrid } from "./activity-grid";
import { readFreeText, readMarkdownSection, setMarkdownSection } from "./markdown-section";
import { readProfileList, writeProfileList } from "./profile-list";

// Each row holds a document, the value to set and the whole document expected. Among them are list
// entries that must survive, a heading inside a fence, and values that need a backslash so as not
// to read as Markdown.
test.each([
  ["# 用户背景\n", "设计师", "# 用户背景\n\n## 职业\n\n设计师\n"],
  ["# 用户背景\n", "", "# 用户背景\n"],
  ["## 职业\n\n旧的\n\n- 住在上海\n", "设计师", "## 职业\n\n设计师\n\n- 住在上海\n"],
  ["## 职业\n\n旧的\n\n- 住在上海\n", "", "## 职业\n\n\n- 住在上海\n"],
  ["## 职业\n\n- 住在上海\n", "设计师", "## 职业\n\n设计师\n\n- 住在上海\n"],
  ["前言\n\n## 职业\n<!-- 一句话 -->\n旧的\n\n## 其他\n甲", "", "前言\n\n## 其他\n甲\n"],
  ["```\n## 职业\n```\n", "设计师", "```\n## 职业\n```\n\n## 职业\n\n设计师\n"],
  ["", "  # 设计\n师 ", "## 职业\n\n\\# 设计 师\n"],
  ["", "1. 发布新版", "## 职业\n\n1\\. 发布新版\n"],
  ["", "<!-- 甲", "## 职业\n\n\\<!-- 甲\n"],
  ["", "\\- 甲", "## 职业\n\n\\\\- 甲\n"],
])("in %j the value becomes %j", (document, value, expected) => {
  const changed = setMarkdownSection(document, "职业", value);
  expect(changed).toBe(expected);
  expect(readMarkdownSection(changed, "职业")).toBe(value.replace(/\s+/g, " ").trim());
  // Writing back what was read must change nothing; otherwise backslashes or blank lines would
  // pile up with every save.
  expect(setMarkdownSection(changed, "职业", readMarkdownSection(changed, "职业"))).toBe(changed);
});

test("free text is what the short values do not say", () => {
  const document = "# 用户背景\n\n爱喝茶\n\n## 职业\n\n设计师\n\n- 住在上海\n\n## 团队约定\n\n先评审\n";
  expect(readFreeText(document, ["职业"])).toEqual({ text: "爱喝茶 住在上海 先评审", sections: ["团队约定"] });
});

test("a list changes its own lines, and notes among them stay", () => {
  const laptop = { id: "device-a", name: "旧电脑", type: "computer" as const };
  const phone = { id: "device-b", name: "手机", type: "phone" as const };
  const first = writeProfileList("# 设备\n", "device", [laptop]);
  expect(first).toBe("# 设备\n\n<!-- riziro:devices -->\n- [device-a]|computer 旧电脑\n<!-- /riziro:devices -->\n");
  // The indented note belongs to no entry, yet must keep its place when the line above it is
  // rewritten.
  const noted = first.replace("旧电脑\n", "旧电脑\n  - 键盘坏了\n");
  const second = writeProfileList(noted, "device", [{ ...laptop, name: "新电脑" }, phone]);
  expect(second).toContain("- [device-a]|computer 新电脑\n  - 键盘坏了\n- [device-b]|phone 手机\n<!--");
  expect(readProfileList(writeProfileList(second, "device", [phone]), "device")).toEqual([phone]);
});

test("lists in people's own words are read, and give way to the marked one without losing what it does not say", () => {
  const text = "- MacBook Pro · M3\n- 手机\n- 密码本\n- NAS · 书房\n- 咖啡机\n";
  // The number in the id is the place among all five lines, counted from 0, not among the servers.
  expect(readProfileList(text, "server")).toEqual([{ id: "legacy-server-3", name: "NAS" }]);
  const devices = readProfileList(text, "device");
  expect(devices.map(({ name }) => name)).toEqual(["MacBook Pro", "手机"]);
  expect(writeProfileList(text, "device", devices)).toBe(
    "- MacBook Pro · M3\n- 密码本\n- NAS · 书房\n- 咖啡机\n\n<!-- riziro:devices -->\n- [legacy-device-0]|other MacBook Pro\n- [legacy-device-1]|other 手机\n<!-- /riziro:devices -->\n",
  );
  // Leaving out an entry must also remove its handwritten line, or it would be read again as a
  // device.
  expect(writeProfileList(text, "device", devices.slice(1))).not.toContain("MacBook");
});

test("the grid ends with this week, and says where months begin", () => {
  // Months count from 0, so this is 2 November, a Monday: six days of the last week are still to
  // come.
  const monday = new Date(2026, 10, 2);
  const { weeks, months } = buildActivityGrid(
    [
      { date: "2026-11-02", tokens: 9 },
      { date: "2026-11-01", tokens: 1 },
    ],
    monday,
  );
  expect(weeks.at(-1)).toEqual([{ date: "2026-11-02", tokens: 9, level: 4 }, null, null, null, null, null, null]);
  // The root of 1/9 times 4 is about 1.33, rounded up to 2; a plain share would give level 1.
  expect(weeks.at(-2)?.at(-1)).toEqual({ date: "2026-11-01", tokens: 1, level: 2 });
  expect(months.at(-1)).toEqual({ week: weeks.length - 1, label: "11月" });
});
