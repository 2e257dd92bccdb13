/*
 * Goes through what is remembered, from the profile to the notes of a workspace, and compares what
 * the page shows with the files on disk. The stored helper reads the program's global memory,
 * while the notes lie in the workspace under the home folder and are prepared before the start.
 * Saving happens after the key or the input, so files are read inside until or a poll. The order
 * matters: the agent's entry must be in the profile before the form is edited, and a note must be
 * half edited before the agent is asked to order them.
 */
import { appendFileSync, readFileSync } from "node:fs";
import path from "node:path";
import { askAgent, reply } from "./frame/agent";
import { expect } from "vitest";
import { test } from "./frame/test";
import { until } from "./frame/until";

const notes = ".riziro/agent-workspaces/default/.riziro/memory";

test("what an agent remembers can be read, found and corrected, and the profile survives quick edits", async ({
  startAgent,
}) => {
  const { page, provider, riziro } = await startAgent({
    homeFiles: {
      [`${notes}/发布.md`]: "发布前要在服务器上换证书，否则部署失败。负责人见 [[客户|名单]]。",
      [`${notes}/客户.md`]: "王芳负责发布。",
    },
  });
  const stored = (name: string) => readFileSync(path.join(riziro.root, "global-memory", name), "utf8");
  const open = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const entry = { category: "profile", entry: "正在学日语" };
  // The agent adds its line to the file that the form below writes to. Both must be in it at the
  // end.
  provider.play(reply({ call: "mcp__global-memory__append_global_memory", with: entry }), reply({ say: "记住了" }));
  await askAgent(page, "我最近在学日语");

  await open("我的画像");
  await page.getByRole("button", { name: "打开用户背景文件" }).getByText("正在学日语").waitFor();
  const fields = { 职业与角色: "设计师", 所在地: "上海", 专业背景: "交互设计", 当前重点: "新品发布" };
  // The fields are filled without waiting for a save in between, so each edit comes while an
  // earlier one may still be on its way. All four values must arrive.
  for (const [label, value] of Object.entries(fields)) await page.getByLabel(label).fill(value);
  await page.getByRole("button", { name: "添加设备" }).click();
  await page.getByLabel("名称", { exact: true }).fill("书房的电脑");
  await page.keyboard.press("Enter");
  await page.getByText("书房的电脑").waitFor();
  await page.getByRole("button", { name: /^编辑显示名称/ }).click();
  await page.keyboard.type("李明");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "更换头像" }).click();
  // The name and type say JPEG, but the bytes are plain text, so reading the picture fails and the
  // message must appear.
  const photo = { name: "合影.jpg", mimeType: "image/jpeg", buffer: Buffer.from("从手机传来时断了") };
  await page.getByLabel("上传头像图片").setInputFiles(photo);
  await page.getByText("无法读取头像图片，请重新选择").waitFor();
  await page.keyboard.press("Escape");
  await until("all is stored", () => Object.values(fields).every((value) => stored("user-profile.md").includes(value)));
  expect(stored("user-profile.md")).toContain("- 正在学日语");
  await expect.poll(() => stored("devices.md")).toContain("|computer 书房的电脑");

  await open("管理记忆文件");
  await page.getByText("preferences.md", { exact: true }).click();
  await open("编辑");
  // A line end that somebody has added meanwhile is no other text.
  appendFileSync(path.join(riziro.root, "global-memory/preferences.md"), "\n");
  await page.getByRole("textbox", { name: "编辑 preferences.md" }).fill("先给结论");
  await page.keyboard.press("Control+s");
  await until("the preference is stored", () => stored("preferences.md") === "先给结论");

  await open("Agent 记忆");
  await page.getByRole("searchbox", { name: "搜索记忆正文" }).fill("证书");
  await page.getByRole("button", { name: /发布\.md/ }).click();
  await page.getByRole("button", { name: "名单", exact: true }).click();
  await page.getByText("王芳负责发布。").waitFor();
  // 客户.md holds no link of its own, so this button stands for the note that links to it.
  await page.getByRole("button", { name: "发布", exact: true }).waitFor();
  await page.getByRole("button", { name: "编辑", exact: true }).click();
  await page.getByRole("textbox", { name: "编辑 记忆/客户.md" }).fill("李雷负责发布。");
  await page.keyboard.press("Control+s");
  // The root of the program lies directly in the home folder, so its parent is where the path in
  // notes begins.
  const note = path.join(path.dirname(riziro.root), notes, "客户.md");
  await until("the note is corrected", () => readFileSync(note, "utf8") === "李雷负责发布。");

  // An agent that is to order the notes does not begin while one of them is being edited, unless the person lets it.
  await page.getByRole("textbox", { name: "编辑 记忆/客户.md" }).fill("还没有写完");
  const countSessions = () => page.evaluate(async () => (await window.desktopAPI.listAgentSessions()).length);
  const before = await countSessions();
  await open("整理记忆");
  // 取消 keeps the unfinished text and starts no session, which the equal count shows. Asked again
  // and answered with 放弃修改, the session begins with its first message.
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
  expect(await countSessions()).toBe(before);
  await open("整理记忆");
  await open("放弃修改");
  await page.locator('[data-message-role="user"]').getByText("请初始化并整理当前工作区的长期记忆").waitFor();
  await open("Agent 记忆");

  await page.getByRole("button", { name: "返回当前 Agent 会话" }).click();
  // The name typed into the profile at the beginning now stands at the person's message.
  await page.locator('[data-message-role="user"]').getByText("李明").waitFor();
});
