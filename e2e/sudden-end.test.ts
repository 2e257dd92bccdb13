/*
 * Kills the app in the middle of work and checks what the next start on the same home brings back:
 * text in the composer, a reply that was still growing, and changes to a file. Each test waits for
 * a sign on the page or on disk before the kill, since what has not been kept yet cannot return.
 * The second start then has to show the work again, and for replies also clear away what was kept
 * for it.
 */
import { existsSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { projectFolder } from "../tools/setup/project.mjs";
import { isRead } from "./frame/agent";
import { editorOf, messagesOf, send } from "./frame/chat";
import { keptDrafts } from "./frame/kept-drafts";
import { test } from "./frame/test";

const TOOL_SERVER = path.join(projectFolder, "src/main/agents/mcp-servers/testing/server-program.mjs");

test("a message whose agent still waits for a slow tool server, and an answer that was begun, are in the composer after a kill", async ({
  startAgent,
  startRiziro,
}) => {
  const { page, root, riziro, provider, killHost } = await startAgent();
  const options = ["红", "蓝"].map((label) => ({ label, description: label }));
  const question = { question: "用哪个颜色？", header: "颜色", multiSelect: false, options };
  provider.play({ steps: [{ call: "AskUserQuestion", with: { questions: [question] } }] });
  await editorOf(page).click();
  await page.keyboard.type("做一张海报");
  await page.keyboard.press("Enter");
  await page.getByText("其他...").waitFor();
  await isRead(page);
  await page.getByText("其他...").click();
  await page.keyboard.type("深一点的绿色");
  // The kill must not come before the draft has been kept.
  await expect.poll(() => keptDrafts(riziro)).toContain("深一点的绿色");
  await killHost();

  const second = await startRiziro({ home: riziro.home });
  const returned = await second.mainWindow();
  const written = () => editorOf(returned).innerText();
  await expect.poll(written).toBe("深一点的绿色");
  // The server is run with the same Node as the test, and its argument `hangs` makes it the slow
  // one.
  const silent = { type: "stdio", enabled: true, command: process.execPath, args: [TOOL_SERVER, "hangs"] };
  // Written before the message is sent, so that the agent meets the slow server when it takes up
  // the message.
  writeFileSync(path.join(root, "agent-workspaces/default/mcp.json"), JSON.stringify({ servers: { silent } }));
  await editorOf(returned).press("Enter");
  // An empty composer shows that the message has been taken. An empty editor may still hold a line
  // break, hence the trim.
  await expect.poll(async () => (await written()).trim()).toBe("");
  // Leaves a moment for the message to go on its way, so the kill falls while the agent waits.
  await wait(100);
  await second.kill();

  const last = await (await startRiziro({ home: riziro.home })).mainWindow();
  // The message was sent but never answered, so it has to be back in the composer.
  await expect.poll(() => editorOf(last).innerText()).toBe("深一点的绿色");
});

test.for(["chat", "agents"] as const)(
  "of a long reply all but the last seconds is there after a kill, in %s",
  async (kind, { startAgent, startChat, startRiziro }) => {
    const agent = kind === "agents" ? await startAgent() : undefined;
    const { page, provider, riziro } = agent ?? (await startChat());
    // With an agent the kill comes from `startAgent`, in a plain chat from the app itself. The
    // rest of the test is the same for both.
    const { root, kill } = agent ? { root: agent.root, kill: agent.killHost } : riziro;
    provider.play({ steps: [{ say: "合同一共有四十二份，其中" }, "silence"] });
    await send(page, "看看有多少合同");
    await messagesOf(page, "assistant").getByText("合同一共有四十二份，其中").waitFor();
    const kept = path.join(root, "growing-replies", kind);
    // `readdirSync` throws while the folder is missing, so its existence is asked first. The false
    // it gives has no length, and the poll goes on until there is exactly one entry.
    await expect.poll(() => existsSync(kept) && readdirSync(kept)).toHaveLength(1);
    await kill();

    const returned = await (await startRiziro({ home: riziro.home })).mainWindow();
    await messagesOf(returned, "assistant").getByText("合同一共有四十二份，其中").waitFor();
    await returned.getByText(kind === "chat" ? "Riziro 意外退出" : "Riziro 已退出").waitFor();
    // Once the reply is back in the conversation, nothing may be left in the folder.
    expect(readdirSync(kept)).toEqual([]);
  },
);

test("a file whose changes are not saved has a mark where files are listed, also after a kill, until they are", async ({
  startAgent,
  startRiziro,
}) => {
  const { page, cwd, riziro } = await startAgent({ project: true });
  writeFileSync(path.join(cwd, "notes.txt"), "第一行\n");
  // Opens the panel in either window and returns the row of the file, so the same steps serve
  // before and after the kill.
  const openFiles = async (window: Page) => {
    await window.setViewportSize({ width: 1900, height: 900 });
    await window.getByRole("button", { name: "文件面板", exact: true }).waitFor();
    // The browser may have stored before the kill that the panel was open, and may not.
    const isOpen = await window.evaluate(() => localStorage.getItem("riziro-file-panel-open") === "true");
    // The shortcut toggles, so pressing it with the panel open would close it.
    if (!isOpen) await window.keyboard.press("ControlOrMeta+Shift+B");
    const panel = window.getByRole("complementary", { name: "文件面板" });
    await panel.getByRole("button", { name: "项目", exact: true }).click();
    return panel.getByRole("treeitem", { name: "notes.txt", exact: true });
  };
  const row = await openFiles(page);
  await row.click();
  // The click on the text puts the caret into the editor, where the typing then goes.
  await page.getByRole("textbox", { name: "notes.txt" }).getByText("第一行").click();
  await page.keyboard.type("改过");
  await row.getByText("未保存").waitFor();
  await expect.poll(() => keptDrafts(riziro)).toContain("改过");
  await riziro.kill();

  const returned = await (await startRiziro({ home: riziro.home })).mainWindow();
  const again = await openFiles(returned);
  await again.getByText("未保存").waitFor();
  await again.click();
  // The text that was never saved is in the editor again, and the click gives it the focus that
  // the save shortcut needs.
  await returned.getByRole("textbox", { name: "notes.txt" }).getByText("改过").click();
  await returned.keyboard.press("ControlOrMeta+S");
  // The mark must go once the file is saved, and not merely because the app was started again.
  await again.getByText("未保存").waitFor({ state: "detached" });
});
