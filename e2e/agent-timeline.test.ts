/*
 * Checks how an agent's turn is drawn while it runs, once it has ended, and after a reload or
 * restart. Replies are queued with provider.play before the prompt is sent, and some are held back
 * or left silent so that a turn can be inspected half done. The comparisons use visible text,
 * counts of drawn elements and positions on screen. The last test writes a long log between two
 * runs of the app instead of talking its way there.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { askAgent, bash, reply, turnHasEnded } from "./frame/agent";
import { failingProgram, mending, storedCall, storedPrompt, storedReply, storeLog } from "./frame/agent-stories";
import { composerOf, lastAsked, messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";
import { placeWindow } from "./frame/window";

/** The turn as it shows at first, and with its process and its last command opened. */
async function looksOf(page: Page): Promise<string[]> {
  const turn = messagesOf(page, "assistant");
  // Waits for the folded state, and the function leaves the process open. A second call therefore
  // needs a reload or a restart before it.
  await turn.getByRole("button", { name: /^执行过程/, expanded: false }).waitFor();
  const folded = await turn.innerText();
  await turn.getByRole("button", { name: /^执行过程/ }).click();
  await turn.getByRole("button", { name: /^运行命令/ }).click();
  await turn.getByText("1 项测试通过").waitFor();
  return [folded, await turn.innerText()];
}

/**
 * Reads the clipboard by pasting into a throwaway text area, which yields plain text. The focus
 * moves there, and the element is removed again so that repeated polling leaves nothing behind.
 */
async function pasted(page: Page): Promise<string> {
  const field = await page.evaluateHandle(() => document.body.appendChild(document.createElement("textarea")));
  await field.press("ControlOrMeta+V");
  const text = await field.inputValue();
  await field.evaluate((element) => element.remove());
  return text;
}

// Both runtimes are held to the same expected texts, so a difference between them in what a turn
// shows fails one of the two.
for (const runtime of ["pi", "claude"] as const) {
  test(`${runtime}: an agent mends a failing test, and the turn looks the same ever after`, async ({
    startAgent,
    startRiziro,
  }) => {
    const { page, provider, riziro, cwd } = await startAgent({ runtime, files: failingProgram });
    provider.play(...mending);
    await askAgent(page, "购物车的测试失败了，帮我修好");
    expect(readFileSync(path.join(cwd, "cart.mjs"), "utf8")).toContain("price * count");

    const [folded, opened] = await looksOf(page);
    expect(folded).toMatch(/执行过程：5 次工具调用，1 段思考，2 条消息\s+其中 1 次未成功\s+测试已经通过/);
    // [^] matches line breaks too, which a dot does not. The order of the parts is thus checked
    // across the whole opened turn.
    expect(opened).toMatch(/我先运行测试[^]*算出 23 元[^]*读取文件：cart.mjs[^]*\$ node cart.test.mjs\s+1 项测试通过/);
    // Each text is the line number, the sign and the code, and the removed line comes before the
    // added one.
    const changed = await page.locator("[data-line=removed], [data-line=added]").allTextContents();
    expect(changed).toEqual(["5−    sum += price + count;", "5+    sum += price * count;"]);

    await page.reload();
    expect(await looksOf(page)).toEqual([folded, opened]);
    await riziro.end();
    const again = await (await startRiziro({ home: riziro.home })).mainWindow();
    expect(await looksOf(again)).toEqual([folded, opened]);

    provider.play({ steps: [{ say: "把加号改成了乘号。" }] });
    await askAgent(again, "你刚才改了什么？");
    await messagesOf(again, "assistant").getByText("把加号改成了乘号。").waitFor();
    // After the restart the model must still be given the earlier prompt, the edit and the test's
    // output, in this order.
    expect(lastAsked(provider)).toMatch(/帮我修好.*price \* count.*1 项测试通过/);
  });
}

test("a long turn shows its newest steps, redraws none of them, and tells where it was stopped", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent({ files: { "a.txt": "甲" } });
  const reads = Array.from({ length: 200 }, () => ({ call: "Read", with: { file_path: "a.txt" } }));
  const words = "很长的回答。".repeat(2_000);
  // The answer is 12,000 characters long and comes in pieces, so it is still growing while the
  // page is observed. The silence after it keeps the turn open until it is stopped.
  provider.play({ steps: reads }, { steps: [{ say: words }, "silence"], piecesPerSecond: 30 });
  await send(page, "读两百遍");
  const turn = messagesOf(page, "assistant");
  await turn.getByText("很长的回答").waitFor();
  await turn.getByRole("button", { name: "更早的 160 段已折叠，点击展开" }).waitFor();
  // 200 steps less the 160 folded ones leaves 40.
  expect(await turn.locator("[data-tool]").count()).toBe(40);

  // Gathers at least 20 changes to the turn and counts those outside the text being read. The
  // search starts at the parent because a changed text node has no closest method. With fewer than
  // 20 changes the promise never settles, so the answer has to be still arriving here.
  const touchedTools = await turn.evaluate(
    (element) =>
      new Promise<number>((resolve) => {
        const changes: MutationRecord[] = [];
        new MutationObserver((more) => {
          if (changes.push(...more) < 20) return;
          resolve(changes.filter(({ target }) => !target.parentElement?.closest(".riziro-reading")).length);
        }).observe(element, { subtree: true, childList: true, characterData: true });
      }),
  );
  expect(touchedTools).toBe(0);

  await page.getByRole("button", { name: /^停止/ }).click();
  await turnHasEnded(page);
  const ending = /执行过程：200 次工具调用\s+很长的回答[^]*停止/;
  await expect.poll(() => turn.innerText()).toMatch(ending);
  await page.reload();
  await expect.poll(() => turn.innerText()).toMatch(ending);
  await turn.getByRole("button", { name: /^执行过程/ }).click();
  await turn.getByRole("button", { name: "更早的 160 段已折叠，点击展开" }).waitFor();
  // Opened again after the reload, the process is cut to the same 40 steps.
  expect(await turn.locator("[data-tool]").count()).toBe(40);

  // The steps between two remarks are one group, which says how far it is when it is folded.
  provider.play({ steps: [reads[0]!] }, { steps: [{ say: "再等一等。" }, reads[0]!] }, reply(bash("sleep 600")));
  await send(page, "等着");
  const running = turn.last();
  await running.getByText("正在运行命令").waitFor();
  // The first read stands alone before the remark; the second read and the running command form
  // the group after it.
  await expect.poll(() => running.innerText()).toMatch(/执行过程：1 次工具调用[^]*再等一等。\s+执行过程：2 次工具调用/);
  await running.getByRole("button", { name: "执行过程：2 次工具调用" }).click();
  await expect
    .poll(() => running.innerText())
    .toMatch(/正在执行任务 · 已完成 1 步 · 持续 \d+ 秒\s+正在运行命令：sleep/);
  expect(await running.locator("[data-tool]").count()).toBe(1);
  // The command would sleep for ten minutes, so the turn has to be stopped by hand.
  await page.getByRole("button", { name: /^停止/ }).click();
  await turnHasEnded(page);
});

test("an answer stays where it is read when its turn ends and the steps above it fold", async ({ startAgent }) => {
  const { page, provider } = await startAgent({ permissionMode: "bypassPermissions" });
  // The last reply waits for this promise, so the turn ends at the moment the test chooses, after
  // the position has been measured.
  const isRead = Promise.withResolvers<void>();
  provider.play(reply(bash("pwd")), reply(bash("echo 1")), reply({ say: "读到这里。" }, { after: isRead.promise }));
  await send(page, "看看");
  const answer = page.getByText("读到这里。");
  await answer.waitFor();
  const placeOfAnswer = async () => Math.round((await answer.boundingBox())!.y);
  let before: number | undefined;
  // The left side is read before the assignment, so each try compares the previous position with
  // the new one. Readings of undefined, 400, 380, 380 would give false, false, false and true: the
  // answer has to rest for one interval.
  await expect.poll(async () => before === (before = await placeOfAnswer()), { interval: 300 }).toBe(true);
  isRead.resolve();
  await turnHasEnded(page);
  // Measuring before the steps have folded would prove nothing.
  await page.getByRole("button", { name: "执行过程：2 次工具调用", expanded: false }).waitFor();
  expect(await placeOfAnswer()).toBe(before);
});

test("a short conversation keeps its place when an answer comes together with the end of its turn", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent();
  await placeWindow(page, { height: 1_000 });
  provider.play(reply({ say: "好。" }));
  await askAgent(page, "第一个问题");
  const placeOfFirst = async () => (await messagesOf(page).first().boundingBox())!.y;
  const before = await placeOfFirst();
  // The half second before the answer leaves time to block the page first.
  provider.play(reply(bash("touch ran")), reply({ waitMs: 500 }, { say: "完成。" }));
  await send(page, "第二个问题");
  await messagesOf(page, "assistant").last().getByText("touch ran").waitFor();
  await page.evaluate(() => {
    // Three seconds outlast the 500 ms wait, so the answer and the end of the turn reach the page
    // in one go.
    const end = performance.now() + 3_000;
    while (performance.now() < end); // A busy machine: all that has come meanwhile is drawn at once.
  });
  await messagesOf(page, "assistant").getByText("完成。").waitFor();
  await turnHasEnded(page);
  // New messages come in with a small movement.
  expect(await placeOfFirst()).toBeLessThan(before + 50);
});

test("every one of 10,000 messages can be reached, few are drawn, and blocks can be copied", async ({
  startAgent,
  startRiziro,
}) => {
  const { page: first, provider, riziro, sessionId } = await startAgent();
  const rounds = Array.from({ length: 2_000 }, (_, index) => [
    storedPrompt(`第 ${index + 1} 问`),
    storedReply("我先看看。"),
    ...storedCall("Read", { file_path: "a.txt" }, "甲"),
    storedReply(`第 ${index + 1} 答\n\n- **甲**\n- 乙\n\n| 名 | 数 |\n|-|-|\n| a\\|b | 1 |`),
  ]);
  // This is the first reply of round 701, before its tool call, so the search has to reach a step
  // inside a turn and not its final answer.
  rounds[700]![1] = storedReply("这里藏着一句话。");
  await askAgent(first, "开始");
  // The app is down while the log is replaced, and the next start reads it.
  await riziro.end();
  storeLog(riziro, sessionId, rounds.flat());
  const page = await (await startRiziro({ home: riziro.home })).mainWindow();
  const rows = page.locator("[data-message-id]");
  const last = messagesOf(page, "assistant").filter({ hasText: "第 2000 答" });

  // The lower block is chosen first and the upper one second. The copy still comes out in document
  // order, as Markdown with its markers.
  await last.getByText("甲").hover();
  await page.getByRole("button", { name: "选择此块" }).click();
  await last.getByText("第 2000 答").click();
  await page.getByRole("button", { name: "复制此块" }).click();
  await expect.poll(() => pasted(page)).toBe("第 2000 答\n\n- **甲**");
  // Left where the toolbar was, the pointer would bring it back for the words that lie there.
  await page.mouse.move(0, 0);
  await page.keyboard.press("Escape");
  await last.getByRole("table").hover();
  await page.getByRole("toolbar", { name: "复制段落" }).hover();
  await page.getByRole("button", { name: "TSV" }).click();
  await page.getByRole("button", { name: "复制此块" }).click();
  // Tabs part the columns, the rule under the header is gone, and the escaped bar in the cell has
  // become a plain one.
  await expect.poll(() => pasted(page)).toBe("名\t数\na|b\t1");

  await page.getByRole("button", { name: /^跳转到第 1001 轮/ }).click();
  await page.locator("[data-revealed]", { hasText: "第 1001 问" }).waitFor();
  await page.mouse.move(600, 300);
  // A slow page draws what comes only after more turns of the wheel.
  const below = rows.getByText(/^第 (10[2-9]\d|1[1-9]\d\d) 问$/);
  // The pattern covers questions 1020 to 1999, which lie below the one jumped to. Each try turns
  // the wheel once more and then counts.
  await expect.poll(() => page.mouse.wheel(0, 1500).then(() => below.count())).toBeGreaterThan(0);

  await composerOf(page).press("ControlOrMeta+F");
  await page.keyboard.type("藏着");
  await page.getByRole("option", { name: /这里藏着一句话/ }).click();
  await page.locator("[data-revealed]").getByText("这里藏着一句话。").waitFor();
  // Even after visits to several distant places, fewer than 80 messages are in the page at once.
  expect(await rows.count()).toBeLessThan(80);

  await page.getByRole("button", { name: "回到最新消息" }).click();
  await last.waitFor();

  // Of a very long text the log keeps the beginning.
  provider.play(reply({ say: `${"很长。".repeat(20_000)}\n\n结尾` }));
  // The text runs to some 60,000 characters with 结尾 as its own last paragraph. That paragraph is
  // looked for after the full text is loaded, when the preview notice must be gone.
  await askAgent(page, "写长一点");
  await page.reload();
  await page.getByRole("button", { name: "加载全文" }).click();
  await page.getByText("结尾", { exact: true }).waitFor();
  expect(await page.getByText("当前显示预览").count()).toBe(0);
});
