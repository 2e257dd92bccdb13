/*
 * Checks that keys, words and presses land where a person meant them while sessions vanish, agents
 * work or the host is slow. Text is written in two ways, by plain keys and by a played input
 * method, because a change of focus can break each differently. Several tests halt the host with
 * SIGSTOP, so that the window has to take input without an answer, and wake it with SIGCONT while
 * the writing goes on. What counts in the end is the text in the field, the session in front, and
 * what has reached the provider or the disk.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { pptxWith } from "../tools/sample-files/pptx";
import { askedCommand } from "../tools/testing/asked-command";
import { createRandom } from "../tools/testing/random";
import { askAgent, bannerOf, bash, isRead, reply, sessionInFront, turnHasEnded } from "./frame/agent";
import { composerOf, editorOf, messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

/** As a quick hand does it. */
const write = (page: Page, text: string) => page.keyboard.type(text, { delay: 60 });

/** With an input method: the letters first, then a blank for the word that they mean. */
async function compose(page: Page, ...words: (readonly [letters: string, word: string])[]): Promise<void> {
  // Plays an input method over the DevTools protocol, since page.keyboard knows only plain keys.
  // Each word takes 60 ms a letter and 120 ms after it, so "jihua" takes at least 420 ms. Tests
  // rely on this to have something happen in the middle of the writing.
  const keys = await page.context().newCDPSession(page);
  // This is how a page sees a key that an input method has taken: a key goes down, but does not
  // say which letter it was.
  const press = { type: "rawKeyDown", key: "Process", windowsVirtualKeyCode: 229 } as const;
  for (const [letters, word] of words) {
    for (let end = 1; end <= letters.length; end++) {
      await keys.send("Input.dispatchKeyEvent", press);
      // Each step replaces the whole composition and does not add to it: "xie" is sent as "x",
      // "xi" and "xie", with the caret at the end.
      await keys.send("Input.imeSetComposition", {
        text: letters.slice(0, end),
        selectionStart: end,
        selectionEnd: end,
      });
      await page.waitForTimeout(60);
    }
    await keys.send("Input.dispatchKeyEvent", press);
    // Puts the word in place of the letters that are still being composed, and so ends the
    // composition.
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
    // Without this wait the next keys could still go to the first session.
    await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
  };
  await composerOf(page).fill("留给第一个");
  await open();
  const second = await sessionInFront(page);
  await page.keyboard.press("Control+`");
  await page.locator(".xterm-helper-textarea").waitFor({ state: "attached" });
  await write(page, "rm -rf ");
  let isGone = false;
  // Not awaited: the terminal has half a command in it, and the rest and the Enter are typed while
  // its session is being deleted. Had another field taken them over, the draft checked below would
  // have changed.
  const goes = page.evaluate((id) => window.desktopAPI.deleteAgentSession(id), second).then(() => (isGone = true));
  await write(page, "old-folder");
  await page.keyboard.press("Enter");
  // However long that takes, the hands do not rest.
  while (!isGone) await write(page, "y ");
  await goes;
  // Keys that come just after the deletion must not land in the draft either.
  await write(page, "y ");
  await expect.poll(() => sessionInFront(page)).toBe(sessionId);
  expect(await editorOf(page).innerText()).toBe("留给第一个");
  // After a pause there is a place for the keys again.
  await expect.poll(() => editorOf(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await write(page, "的话");
  expect(await editorOf(page).innerText()).toBe("留给第一个的话");

  // A session with a draft gets a successor. It has not been told anything yet that it could understand.
  await compose(page, ["jiezhe", "接着"]);
  // Deleted while the person is writing in it. The draft has to move to the successor, and the
  // words composed during the move have to follow it in order.
  void page.evaluate((id) => window.desktopAPI.deleteAgentSession(id), sessionId);
  await compose(page, ["xie", "写"], ["wan", "完"], ["ta", "它"], ["ba", "吧"], ["hao", "好"], ["ma", "吗"]);
  await page.keyboard.press("Enter");
  expect(await sessionInFront(page)).not.toBe(sessionId);
  // Nothing announces that a message was not sent, so a wrong one gets time to show up before the
  // requests are checked.
  await page.waitForTimeout(1_500);
  expect(await editorOf(page).innerText()).toBe("留给第一个的话接着写完它吧好吗");
  expect(provider.requests).toEqual([]);
});

test("what somebody writes for a new session waits for it, and reaches nobody else", async ({ startAgent }) => {
  const { page, provider, riziro, sessionId } = await startAgent();
  await composerOf(page).click();
  await compose(page, ["jiude", "旧的"]);
  // With the host halted the new session cannot be made yet, so all that follows is written before
  // it has a place.
  process.kill(riziro.id, "SIGSTOP");
  await page.keyboard.press("Control+n");
  await compose(page, ["xinde", "新的"]);
  await write(page, "idea");
  await page.keyboard.press("Enter");
  // The twenty words take more than eight seconds, so the host wakes and the session arrives in
  // the middle of them.
  setTimeout(() => process.kill(riziro.id, "SIGCONT"), 100);
  for (let word = 0; word < 20; word++) await compose(page, ["jihua", "计划"]);
  await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
  // The Enter came before there was a session to send to. It stays in the draft as a line break,
  // and the text on both sides of it is kept.
  await expect.poll(() => editorOf(page).innerText()).toBe(`新的idea\n${"计划".repeat(20)}`);
  await page.locator(`[data-tab-id="${sessionId}"]`).click();
  // The old draft has gained nothing from what was written for the new session.
  await expect.poll(() => editorOf(page).innerText()).toBe("旧的");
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
  // The fork is asked for but cannot be ready before the host is woken, and by then the person is
  // writing again.
  process.kill(riziro.id, "SIGSTOP");
  await fork.click();
  await composerOf(page).click();
  await compose(page, ["shanchu", "删除"]);
  process.kill(riziro.id, "SIGCONT");
  // These words are under way when the fork arrives, so the window has to show a notice and stay
  // where it is.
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

  // A question that had to be prepared is not answered by the sentence that was begun meanwhile.
  await messagesOf(page, "user").last().hover();
  // The same race with a dialog: it has to wait behind a notice, or the next words would go into
  // it and could answer it.
  process.kill(riziro.id, "SIGSTOP");
  await page.getByRole("button", { name: "回退到这条消息之前" }).click();
  await composerOf(page).click();
  await compose(page, ["haiyou", "还有"]);
  process.kill(riziro.id, "SIGCONT");
  const ready = page.locator("[data-sonner-toast]").filter({ hasText: "可以回退了" });
  await ready.waitFor();
  await compose(page, ["yiju", "一句"]);
  expect(await editorOf(page).innerText()).toBe("还有一句");
  await ready.getByRole("button", { name: "查看" }).click();
  // Either kind of dialog will do. What matters is that it opens only when asked for.
  await page.getByRole("alertdialog").or(page.getByRole("dialog")).waitFor();
});

test("whoever chooses a session and writes on at once writes there, however busy the host is", async ({
  startAgent,
}) => {
  const { page, riziro, sessionId } = await startAgent();
  await askAgent(page, "第一个");
  await page.getByRole("button", { name: "新建会话" }).click();
  await expect.poll(() => sessionInFront(page)).not.toBe(sessionId);
  process.kill(riziro.id, "SIGSTOP");
  // The writing below takes about 660 ms at least, so nearly all of it happens before the host can
  // answer the click.
  setTimeout(() => process.kill(riziro.id, "SIGCONT"), 700);
  await page.locator(`[data-row-id="${sessionId}"]`).click();
  await write(page, "and ");
  await compose(page, ["zheli", "这里"]);
  await expect.poll(() => editorOf(page).innerText()).toBe("and 这里");
  expect(await sessionInFront(page)).toBe(sessionId);

  // A change of mode may have to make the place first.
  process.kill(riziro.id, "SIGSTOP");
  setTimeout(() => process.kill(riziro.id, "SIGCONT"), 700);
  await page.getByRole("button", { name: "Chat", exact: true }).click();
  await write(page, "to ");
  await compose(page, ["duihua", "对话"]);
  await expect.poll(() => editorOf(page).innerText()).toBe("to 对话");
});

test("a press is for what was there before: nothing is allowed, sent or opened that has come under a resting pointer", async ({
  startAgent,
}) => {
  const { page, provider, cwd } = await startAgent({ permissionMode: "auto" });
  const banner = bannerOf(page);
  const allow = banner.getByRole("button", { name: "允许", exact: true });
  provider.play(reply(bash(askedCommand("first"))), reply(bash(askedCommand("second"))), reply({ say: "好了" }));
  await send(page, "开始");
  await allow.hover();
  const { x, y, width, height } = (await allow.boundingBox())!;
  // The middle of the button, where hover() has put the pointer. It does not move again until the
  // pen test below.
  const pointer = { x: x + width / 2, y: y + height / 2 };
  // Started before the second request exists and awaited only after the press. It notes, on the
  // page's own clock, when the banner first shows the second command. Later changes have no
  // effect, as a promise resolves once.
  const shownAt = page.evaluate(
    (text) =>
      new Promise<number>((resolve) => {
        const isThere = () => document.querySelector("[data-request-banner]")?.textContent.includes(text);
        new MutationObserver(() => isThere() && resolve(performance.now())).observe(document.body, {
          subtree: true,
          childList: true,
        });
      }),
    askedCommand("second"),
  );
  // Somebody else is quicker, and the next request takes the place of the first.
  await page.evaluate(async () => {
    const [request] = (await window.desktopAPI.getPendingRequests()).permissions;
    await window.desktopAPI.respondPermission({ ...request!, behavior: "allow", alwaysAllow: false });
  });
  await banner.getByText(askedCommand("second"), { exact: true }).waitFor();
  // Without this the test could pass for the wrong reason: the press would miss if the new button
  // stood somewhere else.
  expect(await allow.evaluate((button, { x, y }) => button.contains(document.elementFromPoint(x, y)), pointer)).toBe(
    true,
  );
  await page.mouse.down();
  await page.mouse.up();
  // Read after the press, so it is rather too long than too short. With the request shown at 1000
  // and this read at 1250 it is 250, and the command must not have run; from 400 on nothing is
  // claimed.
  const pressedAfterMs = (await page.evaluate(() => performance.now())) - (await shownAt);
  await isRead(page);
  // On a busy machine it can have been there for long enough.
  if (pressedAfterMs < 400) expect(existsSync(path.join(cwd, "second"))).toBe(false);
  // After a look it is meant.
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(() => existsSync(path.join(cwd, "second"))).toBe(true);
  await turnHasEnded(page);

  // A pen comes only with the press.
  const chat = page.getByRole("button", { name: "Chat", exact: true });
  const place = (await chat.boundingBox())!;
  const pen = await page.context().newCDPSession(page);
  // No movement is sent before the press, so the window first hears of the pen when it is already
  // down. The guard against hasty presses must not swallow that.
  const point = { x: place.x + 5, y: place.y + 5, button: "left", clickCount: 1, pointerType: "pen" } as const;
  await pen.send("Input.dispatchMouseEvent", { type: "mousePressed", ...point });
  await pen.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...point });
  await expect.poll(() => chat.getAttribute("aria-pressed")).toBe("true");
});

test("the text that somebody is changing stays under their hands when an agent moves its file", async ({
  startAgent,
}) => {
  const { page, cwd } = await startAgent({ project: true });
  writeFileSync(path.join(cwd, "notes.txt"), "第一行\n");
  await page.keyboard.press("ControlOrMeta+Shift+B");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await panel.getByRole("treeitem", { name: "notes.txt", exact: true }).click();
  const text = page.getByRole("textbox", { name: "notes.txt" });
  await text.getByText("第一行").click();
  await page.keyboard.press("End");
  await compose(page, ["wo", "我"]);
  mkdirSync(path.join(cwd, "archive"));
  // The file goes away between two words. The writing after it lasts some seven seconds, so the
  // window learns of the move while the text is changing.
  renameSync(path.join(cwd, "notes.txt"), path.join(cwd, "archive/notes.txt"));
  for (let word = 0; word < 8; word++) await compose(page, ["hai", "还"], ["zai", "在"], ["xie", "写"]);
  expect(await text.innerText()).toContain(`第一行我${"还在写".repeat(8)}`);
  await page.getByText("你正在写的内容还在这里").waitFor();
});

/** `TYPED_WORDS=400` writes for minutes. */
const typedWords = Number(process.env.TYPED_WORDS ?? 60);

test("every letter of somebody who types without a pause is where it was meant to be, whatever agents do around them", async ({
  startAgent,
}) => {
  const { page, provider, sessionId, cwd } = await startAgent({ runtime: "claude", permissionMode: "auto" });
  const random = createRandom(typedWords);
  writeFileSync(path.join(cwd, "deck.pptx"), pptxWith({ colour: "ff0000", text: "季度汇报" }));
  const question = {
    question: "删掉旧的？",
    header: "旧的",
    multiSelect: false,
    options: ["删", "留"].map((label) => ({ label, description: label })),
  };
  // Each word gets one deed, in turn: opening a preview, asking for permission, asking a question,
  // ending a turn, and failing. They are functions so that every play gets an object of its own.
  const deeds = [
    () => ({
      steps: [{ waitMs: 200 }, { call: "mcp__agent-preview__open_file_preview", with: { filePath: "deck.pptx" } }],
    }),
    () => ({ steps: [{ waitMs: 300 }, bash(askedCommand("done"))] }),
    () => ({ steps: [{ waitMs: 500 }, { call: "AskUserQuestion", with: { questions: [question] } }] }),
    () => ({ steps: [{ waitMs: 600 }, { say: "先到这里。" }] }),
    () => ({ refusal: { status: 400, message: "没有这个模型" } }),
  ];
  for (let count = 0; count < typedWords; count++) provider.play(deeds[count % deeds.length]!());
  await send(page, "开始");
  await messagesOf(page, "user").filter({ hasText: "开始" }).waitFor();

  // Shared with the loop below, which looks at it once a turn and so ends by itself after the last
  // word.
  let isTyping = true;
  /** Others answer what is asked, send the agent on, and open and delete sessions. */
  const others = (async () => {
    for (let turn = 0; isTyping; turn++) {
      await page.waitForTimeout(400 + random.below(600));
      await page.evaluate(
        async ([id, turn]) => {
          const { desktopAPI } = window;
          const { permissions, askUsers } = await desktopAPI.getPendingRequests();
          for (const request of permissions)
            await desktopAPI.respondPermission({ ...request, behavior: "deny", alwaysAllow: false });
          for (const request of askUsers)
            await desktopAPI.respondAskUser({ ...request, answers: { "删掉旧的？": "留" } });
          // On even turns the new session stays, on odd ones it is deleted again, so the tabs
          // around the writer keep changing.
          const made = await desktopAPI.createAgentSession();
          if (turn % 2) await desktopAPI.deleteAgentSession(made.id);
          // It refuses while the agent is at work.
          await desktopAPI.sendAgentMessage({ sessionId: id, userMessage: `第 ${turn} 次` }).catch(() => {});
        },
        [sessionId, turn] as const,
      );
    }
  })();
  let written = "";
  for (let count = 0; count < typedWords; count++) {
    // Every fourth word is typed with plain keys and a blank, the others are composed: the text
    // begins with 字0字1字23 and a blank.
    if (count % 4 === 3) {
      await write(page, `${count} `);
      written += `${count} `;
    } else {
      await compose(page, ["zi", `字${count}`]);
      written += `字${count}`;
    }
  }
  isTyping = false;
  // Its last turn still uses the page, so it has to be over before the text is read and the test
  // ends.
  await others;
  // The editor can hold a typed blank as a no-break space, and the last blank may be missing, so
  // both sides are evened out.
  expect((await editorOf(page).innerText()).replaceAll("\u00a0", " ").trim()).toBe(written.trim());
  // The others deny every request. If this file exists, something that was typed has pressed the
  // button that allows it.
  expect(existsSync(path.join(cwd, "done"))).toBe(false);
});
