/*
 * Works through the file panel against real folders and a real git repository, and compares what
 * the panel shows with what is on disk. The first test goes in one long line from browsing and
 * renaming to changes, a worktree and a merge conflict, and each part starts from the files that
 * the last one left. The second covers a workspace without git, where the list of changes comes
 * from what the agent has written.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { commitFiles, gitIn, writeFiles } from "../tools/sample-repository";
import { reply, turnHasEnded } from "./frame/agent";
import { editorOf, send } from "./frame/chat";
import { dropFiles } from "./frame/drag";
import { test } from "./frame/test";

test("the file panel follows the project, and takes a change back after asking", async ({ startAgent }) => {
  const { page, provider, home, cwd, core } = await startAgent({ project: true, permissionMode: "auto" });
  // The panel stays in sight beside the file that it opens.
  await page.setViewportSize({ width: 1900, height: 900 });
  const notes = `${"行\n".repeat(40)}旧的一行\n`;
  commitFiles(cwd, { "docs/notes.txt": notes });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const row = (name: string) => panel.getByRole("treeitem", { name, exact: true });
  // The menu is looked up in the page and not in the panel, since it need not be drawn inside it.
  async function choose(name: string, entry: string): Promise<void> {
    await row(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  }

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await row("docs").waitFor();
  await page.keyboard.press("Alt+ArrowRight");
  await panel.and(page.locator(":focus")).waitFor();
  await row("docs").click();
  await row("notes.txt").waitFor();
  // From an open folder the key leads into it.
  await row("docs").press("ArrowRight");
  await panel.locator("[role=treeitem]:focus", { hasText: "notes.txt" }).waitFor();
  writeFiles(cwd, { "docs/草稿.md": "我写的\n" });
  await choose("草稿.md", "重命名");
  await panel.getByRole("textbox", { name: "名称" }).fill("定稿.md");
  await page.keyboard.press("Enter");
  await row("定稿.md").waitFor();
  expect(readdirSync(path.join(cwd, "docs")).sort()).toEqual(["notes.txt", "定稿.md"]);
  // The path read below is the trash folder of the Linux desktop within the test's home, so this
  // part runs only there.
  if (process.platform === "linux") {
    await choose("定稿.md", "移到回收站");
    await row("定稿.md").waitFor({ state: "detached" });
    expect(readFileSync(path.join(home, ".local/share/Trash/files/定稿.md"), "utf8")).toBe("我写的\n");
  }

  // Escape ends the smallest thing first.
  const search = panel.getByRole("combobox", { name: "搜索文件" });
  await search.fill("定稿");
  await search.press("Escape");
  expect(await search.inputValue()).toBe("");
  await row("notes.txt").click();
  // The modifier adds the folder to the selection, which makes two. The first Escape then only
  // clears the selection, and the next one closes the panel.
  await row("docs").click({ modifiers: ["ControlOrMeta"] });
  const selected = panel.getByRole("treeitem", { selected: true });
  await expect.poll(() => selected.count()).toBe(2);
  await page.keyboard.press("Escape");
  await expect.poll(() => selected.count()).toBe(0);
  await page.keyboard.press("Escape");
  await panel.waitFor({ state: "detached" });
  await page.keyboard.press("ControlOrMeta+Shift+B");

  const file_path = path.join(cwd, "docs/notes.txt");
  // The edit has to match the committed line exactly. It leaves the file changed against the last
  // commit, which is what the list of changes and the restoring below work on.
  provider.play(reply({ call: "Edit", with: { file_path, old_string: "旧的一行", new_string: "新的一行" } }));
  await send(page, "改一行");
  await panel.getByRole("img", { name: "有新的改动" }).waitFor();
  await turnHasEnded(page);

  await panel.getByRole("button", { name: "改动", exact: true }).click();
  await panel.getByRole("button", { name: "notes.txt" }).click();
  await page.getByText("新的一行").last().waitFor();
  // Files and what is read of them leave the conversation enough room to work in.
  expect((await editorOf(page).boundingBox())!.width).toBeGreaterThan(550);
  const edge = page.getByRole("separator", { name: "文件面板宽度" });
  await edge.hover({ position: { x: 4, y: 300 } });
  // The position is read before the drag. The pointer takes hold 4 pixels inside the edge and goes
  // to x + 4 - 60, so the edge itself has to move by exactly 60 to the left.
  const { x, y } = (await edge.boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(x + 4 - 60, y + 300, { steps: 3 });
  await page.mouse.up();
  await expect.poll(async () => Math.round((await edge.boundingBox())!.x - x)).toBe(-60);
  // Who listens hears which lines have gone and which have come.
  await expect
    .poll(() => page.locator(".preview-diff").ariaSnapshot())
    .toMatch(/删除：\s*旧的一行[^]*新增：\s*新的一行/);
  await panel.getByRole("button", { name: "notes.txt" }).hover();
  await panel.getByRole("button", { name: "还原文件变更" }).click();
  const question = page.getByRole("alertdialog");
  // A Core does not tell who has written in a file, and nothing is claimed.
  await question.getByText(core ? /^它会回到最近一次提交的样子。/ : /^本会话的 Agent 改过它。/).waitFor();
  // Asking must not have touched the file yet. Only the confirmation brings back the committed
  // text.
  expect(readFileSync(file_path, "utf8")).toContain("新的一行");
  await question.getByRole("button", { name: "还原" }).click();
  await question.waitFor({ state: "detached" });
  await panel.getByRole("button", { name: "还原文件变更" }).waitFor({ state: "detached" });
  expect(readFileSync(file_path, "utf8")).toBe(notes);

  // Where the file takes the panel's place, whoever looks through a worktree comes back to where they were.
  await page.setViewportSize({ width: 1400, height: 900 });
  const toPanel = () => page.getByRole("button", { name: "文件", exact: true }).first().click();
  await toPanel();
  const other = path.join(cwd, "../other");
  // The worktree lies beside the session's folder on a branch of its own. Its notes.txt differs
  // from the commit, so the same file name has other content there.
  gitIn(cwd, "worktree", "add", "--quiet", "-b", "功能", other);
  writeFiles(other, { "docs/notes.txt": "那边的\n" });
  await panel.getByRole("button", { name: "会话改动" }).click();
  await page.getByRole("menuitemcheckbox", { name: "功能" }).click();
  await panel.getByRole("button", { name: "notes.txt" }).click();
  await page.getByText("那边的").last().waitFor();
  await toPanel();
  // Both the chosen worktree and the selected file have to be there again after the file had
  // covered the panel.
  await panel.getByRole("button", { name: "功能", exact: true }).waitFor();
  await panel.locator(".session-item-selected").getByText("notes.txt").waitFor();

  // A merge that has left both sides in a file stands out, until somebody decides.
  await panel.getByRole("button", { name: "功能", exact: true }).click();
  await page.getByRole("menuitemcheckbox", { name: "会话改动" }).click();
  // Both branches start from the same commit and change the same file in different ways, and the
  // dash leads back to the branch before. Git therefore cannot merge them: the command fails, and
  // the conflict stays in the folder.
  gitIn(cwd, "checkout", "-qb", "别处");
  commitFiles(cwd, { "docs/notes.txt": "别人写的\n" });
  gitIn(cwd, "checkout", "-q", "-");
  commitFiles(cwd, { "docs/notes.txt": "我写的\n" });
  expect(() => gitIn(cwd, "merge", "别处")).toThrow();
  await panel.getByRole("button", { name: "notes.txt" }).getByText("有冲突").waitFor();
  await panel.getByRole("button", { name: "notes.txt" }).hover();
  await panel.getByRole("button", { name: "还原文件变更" }).click();
  await question.getByText("冲突随之算作已解决").waitFor();
  await question.getByRole("button", { name: "还原" }).click();
  await question.waitFor({ state: "detached" });
  await panel.getByRole("button", { name: "还原文件变更" }).waitFor({ state: "detached" });
  // Restoring takes the last commit of the current branch, so the text is 我写的 and neither the
  // other side nor a file with conflict markers.
  expect(readFileSync(file_path, "utf8")).toBe("我写的\n");
});

test("a workspace's files are there for all its sessions, and what a command makes is listed", async ({
  startAgent,
}) => {
  const { page, riziro, provider } = await startAgent({ permissionMode: "bypassPermissions" });
  await page.keyboard.press("ControlOrMeta+Shift+B");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  await panel.getByRole("button", { name: "工作区", exact: true }).click();
  await panel.getByText("放在这里的文件，工作区的每个会话都能用").waitFor();
  // The file is made outside the workspace, so it can only appear in the panel through the drop.
  writeFiles(riziro.home, { "风格指南.md": "用两个空格缩进" });
  await dropFiles(panel.getByRole("region", { name: "工作区文件" }), path.join(riziro.home, "风格指南.md"));
  await panel.getByRole("treeitem", { name: "风格指南.md" }).waitFor();
  // Adding a file to the workspace asks nothing of the model.
  expect(provider.requests).toEqual([]);

  // Without git, the list of changes is the only one that there is.
  const command = "sh -c 'mkdir -p .context; echo 1 > .context/note.md; echo 3 > 表.csv; sleep 1'";
  // The command writes through the shell and not with an editing tool, so its files have to be
  // noticed by what appears on disk. One of the two lies in .context and must stay out of the
  // list.
  provider.play(reply({ call: "Bash", with: { command } }), reply({ say: "好了" }));
  await send(page, "加一行");
  await panel.getByRole("button", { name: "改动", exact: true }).click();
  await panel.getByRole("region", { name: "Agent 写过的文件" }).getByRole("button", { name: "表.csv" }).waitFor();
  await turnHasEnded(page);
  await panel.getByText("新建").waitFor();
  // What it has written for itself is nobody's work.
  expect(await panel.getByText("note.md").count()).toBe(0);
});
