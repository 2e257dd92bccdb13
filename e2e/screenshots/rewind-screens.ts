/*
 * Photographs the rewind dialog after an agent has changed files, and after it has worked in git.
 * The story is played in three prompts, then files are edited by hand so that the rewind meets
 * changes that are not the agent's. The git variant builds a repository first and lets the agent
 * merge and unstash in it. Screens reuse these steps and differ in what they press afterwards.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { askAgent, bash, reply } from "../frame/agent";
import type { Screen } from "./screen";

/**
 * The first and last lines lie well apart, so a change to one and a change to the other don't
 * touch.
 */
const lines = (first: string, last: string) => `${first}\n\n第二段\n\n第三段\n\n${last}\n`;
const write = (file_path: string, content: string) => ({ call: "Write", with: { file_path, content } });
/**
 * Exact, since 回退 is also the beginning of 回退到这里 and 回退记录.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();

/**
 * Changes files from the shell instead of the Write tool: a blank line added to two existing
 * files, and 300 new ones in web.
 */
const TIDY = "echo >> package-lock.json; echo >> src/cart/total.ts; mkdir web; seq -f web/%g.html 300 | xargs touch";

/**
 * The six replies serve three prompts: one for the first, three for the second, two for the third.
 * Existing files are read one reply before they are overwritten. The condition added at the end
 * keeps requests without tools from using up a reply.
 */
const story: Pick<Screen, "agent" | "replies"> = {
  agent: {
    project: true,
    permissionMode: "bypassPermissions",
    files: {
      "tidy.sh": TIDY,
      "package-lock.json": "{}",
      "README.md": lines("说明", "结尾"),
      "src/cart/total.ts": "1",
      "文档/折扣规则.md": "旧",
      "logo.png": "\0",
    },
  },
  replies: [
    reply({ say: "这是一个购物车，总价在 `src/cart/total.ts` 里计算。" }),
    reply(
      ...["README.md", "src/cart/total.ts", "文档/折扣规则.md"].map((file_path) => ({
        call: "Read",
        with: { file_path },
      })),
    ),
    reply(
      write("README.md", lines("新的说明", "结尾")),
      write("src/cart/total.ts", "2"),
      write("文档/折扣规则.md", "新"),
    ),
    reply({ say: "满减已经加上了，文档也改好了。" }),
    reply(write("src/cart/total.test.ts", "3"), bash("rm logo.png; sh tidy.sh")),
    reply({ say: "测试写好了，没用的图片也删掉了。" }),
  ].map((script) => ({ ...script, when: ({ toolNames }) => toolNames.length > 0 })),
};

/**
 * The project is the workspace that has a rootPath.
 */
const projectOf = async (page: Page) =>
  (await page.evaluate(() => window.desktopAPI.listAgentWorkspaces())).find(({ rootPath }) => rootPath)!.rootPath!;

/**
 * Leaves main one commit behind 同事 and two behind 试验, with a README change in the stash. The steps
 * are joined by &&, so a failure stops them and makes execFileSync throw. The name and e-mail are
 * set in the repository because a commit needs them.
 */
const REPOSITORY = [
  "git init -qb main",
  "git config user.name 王一",
  "git config user.email a@b",
  "echo .riziro > .gitignore",
  "git add .",
  "git commit -qm 开始",
  "git checkout -qb 同事",
  "echo > 同事.md",
  "git add .",
  "git commit -qm 同事的改动",
  "git checkout -qb 试验",
  "git commit -q --allow-empty -m 试验",
  "git checkout -q main",
  "echo 我的 >> README.md",
  "git stash -q",
].join(" && ");
/** Git tells whole seconds. */
const IN_GIT =
  "sleep 1.1; git merge -q 同事; git commit -q --allow-empty -m 记录; git stash pop -q; git merge -q --no-commit 试验";

/**
 * In the bash step, merging 同事 is a fast-forward. The empty commit after it makes main diverge
 * from 试验; without it the last merge would fast-forward too, and --no-commit would leave no merge
 * open.
 */
const inGit: Pick<Screen, "agent" | "replies"> = {
  agent: { project: true, permissionMode: "bypassPermissions", files: { "README.md": "说明\n" } },
  replies: [reply({ say: "好的。" }), reply(bash(IN_GIT)), reply({ say: "同事的改动已经合并。" })].map((script) => ({
    ...script,
    when: ({ toolNames }) => toolNames.length > 0,
  })),
};

async function askInGit(page: Page): Promise<string> {
  const folder = await projectOf(page);
  // The repository has to exist before the first prompt, so that the agent starts out inside it.
  execFileSync("bash", ["-c", REPOSITORY], { cwd: folder });
  await askAgent(page, "你好");
  await askAgent(page, "合并同事的改动，把我放着的也取出来");
  await page.getByRole("button", { name: "回退到这里" }).first().click();
  await page.getByRole("dialog").getByText("会停在 main").waitFor();
  return folder;
}

async function work(page: Page): Promise<void> {
  await askAgent(page, "先看看这个项目是做什么的");
  await askAgent(page, "给购物车加上满一百减十的规则，顺便把文档里的说明也改一下");
  await askAgent(page, "再补一个测试，把没用的图片删掉");
  const folder = await projectOf(page);
  // Keeps the agent's new first line and changes the last, while the rules file below is replaced
  // whole. The dialog thus meets one edit beside the agent's and one on top of it.
  writeFileSync(path.join(folder, "README.md"), lines("新的说明", "我自己写的结尾"));
  writeFileSync(path.join(folder, "文档/折扣规则.md"), "我自己的");
}

async function ask(page: Page): Promise<void> {
  await work(page);
  // The topmost button belongs to the earliest prompt, so the rewind spans the later turns.
  await page.getByRole("button", { name: "回退到这里" }).first().click();
  await page.getByRole("dialog").waitFor();
}

export const rewindScreens: Screen[] = [
  { name: "rewind-plan", ...story, show: ask },
  {
    name: "rewind-choosing",
    ...story,
    async show(page) {
      await ask(page);
      await page.getByRole("button", { name: "README.md 的其他版本" }).click();
    },
  },
  { name: "rewind-git", ...inGit, show: async (page) => void (await askInGit(page)) },
  {
    name: "rewind-git-done",
    ...inGit,
    async show(page) {
      // Another git at work, which lets nobody call off its merge.
      writeFileSync(path.join(await askInGit(page), ".git/index.lock"), "");
      // The lock is in place by now. Written any earlier, it would have stopped the agent's own
      // git commands.
      await press(page, "回退");
      await page.getByRole("dialog").getByText("没能取消").waitFor();
    },
  },
  {
    name: "rewind-records",
    ...story,
    async show(page) {
      await ask(page);
      for (const name of ["回退", "完成", "回退记录"]) await press(page, name);
    },
  },
  {
    name: "rewind-editing",
    ...story,
    async show(page) {
      await work(page);
      await press(page, "修改重发");
    },
  },
];
