/*
 * Adds a tool server through the dialog and follows it through its life: a failed and a successful
 * test, use by the agent, switching off, a crash and the deletion of another server. The server is
 * a small file that behave rewrites, so the same start command can work at one time and crash at
 * another. What the agent was offered and what the tools returned is read from the last request to
 * the provider, so such a check must directly follow the turn it is about.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { askAgent, reply } from "./frame/agent";
import { composerOf, lastAsked } from "./frame/chat";
import { test } from "./frame/test";

const PROGRAM = path.join(projectFolder, "src/main/agents/mcp-servers/testing/server-program.mjs");

test("a server that a person adds brings their agent its tools, until they switch it off", async ({ startAgent }) => {
  const { page, provider, home } = await startAgent();
  const program = path.join(home, "server.mjs");
  // Writes a file that sets the first argument and then loads the real test server. The path of
  // the command stays the same, and a new manner counts from the next start of the server.
  // JSON.stringify quotes the path.
  const behave = (manner: string) =>
    writeFileSync(program, `process.argv[2] = "${manner}"; await import(${JSON.stringify(PROGRAM)});`);
  const dialog = page.getByRole("dialog");
  const open = async () => {
    await page.getByRole("button", { name: "Agent 技能" }).click();
    await page.getByRole("tab", { name: "MCP 服务器" }).click();
  };
  const back = () => page.getByRole("button", { name: "返回当前 Agent 会话" }).click();

  behave("crashes");
  await open();
  await page.getByRole("button", { name: "添加服务器" }).first().click();
  await dialog.getByLabel("名称").fill("small");
  await dialog.getByLabel("启动命令").fill(process.execPath);
  await dialog.getByLabel("参数").fill(program);
  await dialog.getByLabel("环境变量").fill("SECRET=暗号");
  await dialog.getByRole("button", { name: "测试连接" }).click();
  await dialog.getByText("服务器程序退出了（退出码 3）：Error: DATABASE_URL is not set").waitFor();
  behave("works");
  await dialog.getByRole("button", { name: "测试连接" }).click();
  await dialog.getByText("连接成功，发现 4 个工具").waitFor();
  await dialog.getByRole("button", { name: "添加", exact: true }).click();
  await page.locator("[data-mcp-server=small]").click();
  // The dialog shows dots in place of the stored value. It is left through 取消, so nothing is saved
  // from here.
  expect(await dialog.getByLabel("环境变量").inputValue()).toBe("SECRET=••••••");
  await dialog.getByRole("button", { name: "取消" }).click();
  await back();

  await composerOf(page).pressSequentially("用#sm");
  // An Enter before the list has answered the last letter is held back, and forgotten when typing goes on.
  await page.locator("[role=listbox][aria-busy=false]").getByRole("option", { name: "small" }).waitFor();
  await page.keyboard.press("Enter");
  provider.play(reply({ call: "mcp__small__echo", with: { text: "回声" } }), reply({ say: "听到了" }));
  await page.keyboard.type("说一遍");
  await page.keyboard.press("Enter");
  await page.getByText("听到了").waitFor();
  // Reads the last request anew at each call, so the same question gives another answer after
  // another turn.
  const isAsked = (text: string) => lastAsked(provider).includes(text);
  const offered = '"name":"mcp__small__echo","description"';
  // The three texts show that the tool was offered, that its answer came back and that the prompt
  // names the server. 暗号 in the answer means that the server got the real value and not the dots.
  expect([offered, "回声 暗号", "- MCP 服务器: small（"].map(isAsked)).toEqual([true, true, true]);

  await open();
  await page.getByRole("switch", { name: "启用 small" }).click();
  await page.getByRole("switch", { name: "启用 small", checked: false }).waitFor();
  await back();
  await askAgent(page, "再说一遍刚才的话");
  expect(isAsked(offered)).toBe(false);

  // Its card believes the newest try, whoever has made it.
  behave("crashes");
  const card = page.locator("[data-mcp-server=small]");
  await open();
  await page.getByRole("switch", { name: "启用 small" }).click();
  await page.getByRole("switch", { name: "启用 small", checked: true }).waitFor();
  await back();
  // The server now crashes, and it is the agent's turn that tries it. The card has to show that
  // failure without a test from the dialog.
  await askAgent(page, "还能说吗");
  await open();
  await card.getByText("连接失败").waitFor();
  expect(await card.innerText()).toContain("DATABASE_URL is not set");
  behave("works");
  await card.click();
  await dialog.getByRole("button", { name: "测试连接" }).click();
  await dialog.getByText("连接成功，发现 4 个工具").waitFor();
  // The dialog is closed without saving. Its successful test alone turns the card back to 连接正常 and
  // removes the old error.
  await page.keyboard.press("Escape");
  await card.getByText("连接正常").waitFor();
  expect(await card.innerText()).not.toContain("DATABASE_URL");

  // Deleting another server leaves it as it was, with its secret.
  const second = page.locator("[data-mcp-server=second]");
  await page.getByRole("button", { name: "添加服务器" }).first().click();
  await dialog.getByLabel("名称").fill("second");
  await dialog.getByLabel("启动命令").fill(process.execPath);
  await dialog.getByLabel("参数").fill(program);
  await dialog.getByRole("button", { name: "添加", exact: true }).click();
  await second.waitFor();
  await page.getByRole("button", { name: "删除 second" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除", exact: true }).click();
  await second.waitFor({ state: "detached" });
  await back();
  provider.play(reply({ call: "mcp__small__echo", with: { text: "还在" } }), reply({ say: "还听得到" }));
  await askAgent(page, "再来一遍");
  // 暗号 is in the answer again, so the secret of small has outlived the deletion of second.
  expect(isAsked("还在 暗号")).toBe(true);
});
