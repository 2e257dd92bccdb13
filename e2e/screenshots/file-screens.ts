/*
 * Sets up scenes of the file panel: project tree, session files, search and changes. Every scene
 * first calls `openPanel`, which prepares a repository with uncommitted changes, attaches a folder
 * and a file to the current session, opens the panel on the requested view and returns it. The
 * scene then works inside that panel.
 */
import { rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { commitFiles, gitIn, writeFiles } from "../../tools/sample-repository";
import { sessionInFront } from "../frame/agent";
import type { Riziro } from "../frame/riziro";
import type { Screen } from "./screen";

const report =
  "export function total(rows) {\n  let sum = 0;\n  for (const row of rows) sum -= row.amount;\n  return sum;\n}\n";
const agent = { project: true } as const;

async function openPanel(page: Page, riziro: Riziro, view: string) {
  const home = dirname(riziro.root);
  const project = join(home, "project");
  const notes = "文档/二〇二六年第三季度各地区销售数据汇总与分析说明.md";
  // Everything here is committed first, so that the later steps count as changes: `old.js` is
  // deleted, the report and the notes are modified, and the picture is a new untracked file.
  commitFiles(project, { "src/report.js": report, "src/old.js": "old\n", [notes]: "# 汇总\n", "数据.xlsx": "x" });
  // Branches off the commit just made, so it must follow it. The second worktree lies beside the
  // project, not inside it.
  gitIn(project, "worktree", "add", "-b", "fix/季度汇总", join(home, "worktree"));
  rmSync(join(project, "src/old.js"));
  writeFiles(project, { "src/report.js": report.replace("-=", "+="), [notes]: "# 汇总\n\n收入\n", "图表.png": "\0" });
  // Written to the home folder, outside the project, so these reach the panel as attachments and
  // not as project files.
  writeFiles(home, { "参考资料/合同.pdf": "", "录音.zip": "" });
  // The attach calls exist only on the page's `window`, so the session id and both paths are
  // worked out here and passed in as one tuple.
  await page.evaluate(
    async ([sessionId, directoryPath, filePath]) => {
      await window.desktopAPI.attachDirectory({ sessionId, directoryPath });
      await window.desktopAPI.attachFile({ sessionId, filePath });
    },
    [await sessionInFront(page), join(home, "参考资料"), join(home, "录音.zip")] as const,
  );
  await page.getByRole("button", { name: "文件面板" }).click();
  const panel = page.getByRole("complementary", { name: "文件面板" });
  await panel.getByRole("button", { name: view, exact: true }).click();
  return panel;
}

export const fileScreens: Screen[] = [
  {
    name: "files-project",
    agent,
    async show(page, riziro) {
      const panel = await openPanel(page, riziro, "项目");
      // Folders are opened before the file is looked for, because `report.js` lies inside `src`.
      for (const name of ["文档", "src"]) await panel.getByRole("treeitem", { name }).click();
      await panel.getByRole("treeitem", { name: "report.js" }).click({ button: "right" });
    },
  },
  {
    name: "files-session",
    agent,
    async show(page, riziro) {
      const panel = await openPanel(page, riziro, "会话");
      await panel.getByRole("treeitem", { name: "参考资料" }).click();
      // The file lies inside the attached folder, so its row shows that the folder has been opened
      // and read.
      await panel.getByRole("treeitem", { name: "合同.pdf" }).waitFor();
    },
  },
  {
    name: "files-search",
    agent,
    async show(page, riziro) {
      const panel = await openPanel(page, riziro, "项目");
      await panel.getByRole("combobox").fill("p");
      await panel.getByRole("listbox").waitFor();
    },
  },
  {
    name: "files-changes",
    agent,
    async show(page, riziro) {
      const panel = await openPanel(page, riziro, "改动");
      await panel.getByRole("button", { name: "report.js" }).click();
      // The plus sign exists only in the working copy, as the commit has `sum -=`, so this text
      // proves that the changed version is on screen.
      await page.getByText("sum += row.amount").waitFor();
    },
  },
];
