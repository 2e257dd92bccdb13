import type { Page } from "playwright-core";
import { expect } from "vitest";
import { askAgent, reply, sessionInFront } from "./frame/agent";
import { composerOf, editorOf, messagesOf } from "./frame/chat";
import { test } from "./frame/test";

/** As a quick hand does it. */
const write = (page: Page, text: string) => page.keyboard.type(text, { delay: 60 });

/** With an input method: the letters first, then a blank for the word that they mean. */
async function compose(page: Page, ...words: (readonly [letters: string, word: string])[]): Promise<void> {
  const keys = await page.context().newCDPSession(page);
  const press = { type: "rawKeyDown", key: "Process", windowsVirtualKeyCode: 229 } as const;
  for (const [letters, word] of words) {
    for (let end = 1; end <= letters.length; end++) {
      await keys.send("Input.dispatchKeyEvent", press);
      await keys.send("Input.imeSetComposition", {
        text: letters.slice(0, end),
        selectionStart: end,
        selectionEnd: end,
      });
      await page.waitForTimeout(60);
    }
    await keys.send("Input.dispatchKeyEvent", press);
    await keys.send("Input.insertText", { text: word });
    await page.waitForTimeout(120);
  }
  await keys.detach();
}

test("what somebody writes goes nowhere else when its place vanishes, and words that come along are not sent", async ({
  startAgent,
}) => {
  const { page, provider, sessionId } = await startAgent({ environment: { SHELL: "/bin/bash" } });
  const open = async () => {
    await page.keyboard.press("Control+n");
    await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
  };
  await composerOf(page).fill("留给第一个");
  await open();
  const second = await sessionInFront(page);
  await page.keyboard.press("Control+`");
  await page.locator(".xterm-helper-textarea").waitFor({ state: "attached" });
  await write(page, "rm -rf ");
  const gone = page.evaluate((id) => window.desktopAPI.deleteAgentSession(id), second);
  await write(page, "old-folder");
  await page.keyboard.press("Enter");
  await gone;
  await write(page, "y ");
  await expect.poll(() => sessionInFront(page)).toBe(sessionId);
  expect(await editorOf(page).innerText()).toBe("留给第一个");
  // After a pause there is a place for the keys again.
  await expect.poll(() => editorOf(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await write(page, "的话");
  expect(await editorOf(page).innerText()).toBe("留给第一个的话");

  // A session with a draft gets a successor. It has not been told anything yet that it could understand.
  await compose(page, ["jiezhe", "接着"]);
  void page.evaluate((id) => window.desktopAPI.deleteAgentSession(id), sessionId);
  await compose(page, ["xie", "写"], ["wan", "完"], ["ta", "它"], ["ba", "吧"], ["hao", "好"], ["ma", "吗"]);
  await page.keyboard.press("Enter");
  expect(await sessionInFront(page)).not.toBe(sessionId);
  await page.waitForTimeout(1_500);
  expect(await editorOf(page).innerText()).toBe("留给第一个的话接着写完它吧好吗");
  expect(provider.requests).toEqual([]);
});

test("whoever has gone on writing is not led away by what they had asked for: it waits in its tab, and says so", async ({
  startAgent,
}) => {
  const { page, provider, riziro, sessionId } = await startAgent();
  provider.play(reply({ say: "第一个回答" }));
  await askAgent(page, "开始");
  const fork = page.getByRole("button", { name: "从此处分叉" });
  await messagesOf(page, "assistant").last().hover();
  process.kill(riziro.id, "SIGSTOP");
  await fork.click();
  await composerOf(page).click();
  await compose(page, ["shanchu", "删除"]);
  process.kill(riziro.id, "SIGCONT");
  await compose(page, ["quanbu", "全部"], ["dingdan", "订单"]);
  const notice = page.locator("[data-sonner-toast]").filter({ hasText: "已准备好" });
  await notice.waitFor();
  await compose(page, ["ma", "吗"]);
  expect(await sessionInFront(page)).toBe(sessionId);
  expect(await editorOf(page).innerText()).toBe("删除全部订单吗");
  await notice.getByRole("button", { name: "前往" }).click();
  await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);

  // Whoever waits for it is led there.
  await page.getByRole("tab").filter({ hasText: "开始" }).first().click();
  await expect.poll(() => sessionInFront(page)).toBe(sessionId);
  await messagesOf(page, "assistant").last().hover();
  await fork.click();
  await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
});
