/*
 * Takes Skills through the page and checks the outcome in the files the app keeps as well as on
 * screen. The first test carries one imported Skill through editing, resting and promotion, so
 * each step needs the one before it; the second changes a Skill that came with the Core and takes
 * the change back. File contents are compared whole or by pattern, because front matter and body
 * must both survive an edit.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("a Skill made for another agent is imported, edited, switched off and made global", async ({ startAgent }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, riziro } = await startAgent({ environment: picker.environment });
  // The source folder lies beside the app's own root, not in it, so the import has to bring the
  // files over.
  const made = path.join(path.dirname(riziro.root), "made-elsewhere/weekly-report");
  mkdirSync(path.join(made, "scripts"), { recursive: true });
  writeFileSync(path.join(made, "SKILL.md"), "---\nname: 周报\ndescription: 写周报\n---\n\n# 用法\n");
  writeFileSync(path.join(made, "scripts/collect.sh"), "echo 一\n");
  chmodSync(path.join(made, "scripts/collect.sh"), 0o755);

  await page.getByRole("button", { name: /^Agent 技能/ }).click();
  // The answer is laid ready before the menu entry asks for a folder.
  picker.answerNext(made);
  await page.getByRole("button", { name: "导入", exact: true }).click();
  await page.getByRole("menuitem", { name: "从文件夹导入…" }).click();
  const card = page.getByRole("article", { name: "周报" });
  await card.getByRole("button", { name: "周报", exact: true }).press("Enter");

  // A script is edited, and leaving it with unsaved text asks.
  const sheet = page.getByRole("dialog", { name: "周报" });
  await sheet.getByRole("treeitem", { name: "collect.sh" }).click();
  await sheet.getByRole("textbox", { name: "编辑 scripts/collect.sh" }).fill("echo 二\n");
  await sheet.getByRole("button", { name: "使用说明" }).click();
  await page.getByRole("button", { name: "保存并继续" }).click();
  await sheet.getByRole("heading", { name: "用法" }).waitFor();
  const skills = path.join(riziro.root, "agent-workspaces/default/skills/weekly-report");
  const script = path.join(skills, "scripts/collect.sh");
  expect(readFileSync(script, "utf8")).toBe("echo 二\n");
  // 0o100 is the owner's right to execute. The source had 0o755, and the bit must survive both the
  // import and the edit.
  expect(statSync(script).mode & 0o100).toBe(0o100);

  // What it says of itself stays valid whatever is typed.
  await sheet.getByRole("button", { name: "名称和描述" }).click();
  // In YAML an unquoted colon with a space starts a mapping and a space with # starts a comment.
  // The file must therefore put this text in quotes, as the comparison below shows.
  await page.getByRole("textbox", { name: "描述" }).fill("Use when: 写周报 # 每周五");
  // More than one save button can match while the dialog lies over the sheet, and the last one is
  // clicked.
  await page.getByRole("button", { name: "保存", exact: true }).last().click();
  await sheet.getByText("适用于：写周报 # 每周五").waitFor();
  expect(readFileSync(path.join(skills, "SKILL.md"), "utf8")).toBe(
    "---\nname: 周报\ndescription: 'Use when: 写周报 # 每周五'\n---\n# 用法\n",
  );
  // Until it has gone, the dialog over the sheet takes the key.
  await page.getByRole("dialog", { name: "编辑名称和描述" }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await card.getByRole("switch").click();
  // Switching off moves the folder from `skills` to `skills-inactive`. Both halves are checked, so
  // a mere copy would not pass.
  await until(
    "the Skill rests",
    () => !existsSync(skills) && existsSync(skills.replace("/skills/", "/skills-inactive/")),
  );
  await card.getByText("已禁用").waitFor();
  // It is switched on again first, so that the promotion starts from an active Skill.
  await card.getByRole("switch").click();
  await card.getByRole("button", { name: "提升为全局" }).click();
  await page.getByRole("button", { name: "下一步" }).click();
  await page.getByRole("button", { name: "提升并保留（关闭原能力）" }).click();
  await page.getByRole("region", { name: "全局 Skills" }).getByRole("button", { name: "周报", exact: true }).waitFor();

  // A whole text that was pasted says itself who it is.
  await page.getByRole("button", { name: "新建 Skill" }).click();
  // No name is entered anywhere else: the card 月报 and its description come from this front matter.
  await page.getByRole("textbox", { name: "SKILL.md 内容" }).fill("---\nname: 月报\ndescription: 每月一次\n---\n写\n");
  await page.getByRole("button", { name: "创建 Skill" }).click();
  await page.getByRole("article", { name: "月报" }).getByText("每月一次").waitFor();
});

test("a Skill that an older Core has brought along is changed there, and goes back to what it was", async ({
  startAgent,
}) => {
  const { page, core } = await startAgent({ onCore: true });
  const file = path.join(core!.root, "default-skills/code-standards/SKILL.md");
  const before = readFileSync(file, "utf8");
  await page.getByRole("button", { name: /^Agent 技能/ }).click();
  await page.getByRole("article", { name: "代码规范" }).getByRole("button").first().press("Enter");
  const sheet = page.getByRole("dialog", { name: "代码规范" });
  await sheet.getByText("编辑", { exact: true }).click();
  await sheet.getByRole("textbox", { name: "编辑 SKILL.md" }).fill("我们自己的规范\n");
  await sheet.getByRole("button", { name: "保存", exact: true }).click();
  // `[^]*` also matches line breaks. The front matter must still stand, and after it nothing but
  // the new text.
  await expect.poll(() => readFileSync(file, "utf8")).toMatch(/^---[^]*---\n我们自己的规范\n$/);
  await sheet.getByRole("button", { name: /^回退到 v/ }).click();
  // Going back has to restore the whole text as it was before the edit, front matter included.
  await expect.poll(() => readFileSync(file, "utf8")).toBe(before);
});
