/*
 * Runs several agent sessions side by side in one window and checks that their row marks, desktop
 * notices and conversations agree, whether or not a session is in sight. One provider function
 * answers every request from its text alone, so each session's course depends on the words sent to
 * it. The steps build on each other: the sessions begun first are reloaded, looked at, left out of
 * focus and finally moved into a second window. Files written into the working folder release
 * commands that are held back.
 */
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import type { Question, Script } from "../tools/model-provider";
import { askedCommand } from "../tools/testing/asked-command";
import { startNoticeService } from "../tools/testing/notice-service";
import { bannerOf, isRead, nameOnDisk, sessionInFront, turnHasEnded } from "./frame/agent";
import { composerOf, messagesOf, send } from "./frame/chat";
import { isUsable, reachWithPointer } from "./frame/riziro";
import { test } from "./frame/test";
import { until } from "./frame/until";

const rowOf = (page: Page, id: string) => page.locator(`[data-list=all] [data-row-id="${id}"]`);
const markOf = (page: Page, id: string, name: string) => rowOf(page, id).getByRole("img", { name });
/**
 * Counts exact matches in the open panel, so a message that a reload had put there twice would
 * give 2.
 */
const timesShown = (page: Page, text: string) => page.getByRole("tabpanel").getByText(text, { exact: true }).count();

/** Playwright makes every page believe that it has the focus. */
const setFocus = (page: Page, hasFocus: boolean) =>
  page.evaluate((is) => {
    // Both halves are needed: the override answers code that asks for the focus, and the event
    // reaches code that listens for a change.
    document.hasFocus = () => is;
    window.dispatchEvent(new Event(is ? "focus" : "blur"));
  }, hasFocus);

/**
 * Holds no state between calls. The check for results has to come before the checks of the text: a
 * follow-up request whose text still has the phrase would otherwise call its command again instead
 * of ending the turn.
 */
function answer({ text, toolNames, results }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (results.length > 0) return { steps: [{ say: "做完了。" }] };
  if (text.includes("等一个文件")) {
    // The loop runs until a file named go exists in the working folder, which keeps this session
    // running until the test writes that file.
    return {
      steps: [{ say: "我先等着。" }, { call: "bash", with: { command: "until [ -e go ]; do sleep 0.1; done" } }],
    };
  }
  if (text.includes("写一个文件")) return { steps: [{ call: "bash", with: { command: askedCommand("a.txt") } }] };
  // The silence leaves the turn open after its first words, so it ends only when somebody stops
  // it.
  return { steps: [{ say: "写到一半的回答" }, "silence"] };
}

test("sessions work side by side and out of sight: marks, a reload in mid-turn, notices and the way back", async ({
  startAgent,
}) => {
  const notices = await startNoticeService();
  onTestFinished(notices.close);
  const { page, riziro, sessionId: working, cwd } = await startAgent({ answer, environment: notices.environment });
  async function begin(text: string, mode: "auto" | "bypassPermissions"): Promise<string> {
    // The former session is remembered because the click returns before the new one is in front.
    // Reading the id at once could give the old session, and the message would go there.
    const before = await sessionInFront(page);
    await page.getByRole("button", { name: "新建会话", exact: true }).click();
    await expect.poll(() => sessionInFront(page)).not.toBe(before);
    const id = await sessionInFront(page);
    // The mode is set before the message is sent, so that it already holds for the session's first
    // run.
    await page.evaluate(([id, mode]) => window.desktopAPI.composer.agent.updatePermissionMode(id, mode), [
      id,
      mode,
    ] as const);
    await send(page, text);
    await rowOf(page, id).waitFor();
    return id;
  }

  await send(page, "等一个文件");
  await markOf(page, working, "正在运行").waitFor();
  const asking = await begin("写一个文件", "auto");
  await markOf(page, asking, "等待你处理").waitFor();
  const streaming = await begin("慢慢说", "auto");
  await page.getByText("写到一半的回答").waitFor();

  await page.reload();
  await page.getByText("写到一半的回答").waitFor();
  await markOf(page, working, "正在运行").waitFor();
  await markOf(page, asking, "等待你处理").waitFor();
  // The reload has to show the question and the half answer once each, neither lost nor doubled.
  await expect.poll(() => messagesOf(page, "user").count()).toBe(1);
  expect(await timesShown(page, "写到一半的回答")).toBe(1);
  await isRead(page);
  await page.getByRole("button", { name: "停止", exact: true }).click();
  await turnHasEnded(page);

  // The request has waited through the reload. Who looks at a run's end has nothing unread, and gets no notice.
  await rowOf(page, asking).click();
  await page.getByRole("button", { name: "允许", exact: true }).waitFor();
  // The handle is bound to this very element. That it is still connected after the run shows that
  // the message was not drawn anew, which a fresh locator could not tell.
  const prompt = await messagesOf(page, "user").elementHandle();
  await page.getByRole("button", { name: "允许", exact: true }).click();
  await turnHasEnded(page);
  await page.getByRole("tabpanel").getByText("做完了。").waitFor();
  // Each session works in a folder of its own beside the first one's, hence the step up from cwd.
  expect(existsSync(path.join(cwd, "..", nameOnDisk(asking), "a.txt"))).toBe(true);
  expect(await prompt!.evaluate(({ isConnected }) => isConnected)).toBe(true);
  await expect.poll(() => page.getByRole("img", { name: "未读" }).count()).toBe(0);
  expect(notices.shown).toEqual([]);

  // Out of sight: one session ends with its tab closed, and then another one asks.
  await page.locator(`[data-tab-id="${working}"]`).click({ button: "middle" });
  await rowOf(page, streaming).click();
  await expect.poll(() => sessionInFront(page)).toBe(streaming);
  await setFocus(page, false);
  // Ends the loop of the first session, whose tab is closed and whose window now counts as
  // unfocused.
  writeFileSync(path.join(cwd, "go"), "");
  // Waiting for the mark here fixes the order of the notices: the end is known before the next
  // request is made.
  await markOf(page, working, "未读").waitFor();
  await send(page, "写一个文件");
  await expect.poll(() => notices.shown.map(({ title }) => title)).toEqual(["Agent 任务完成", "Agent 需要确认"]);
  expect(notices.shown[0]).toMatchObject({
    program: "Riziro",
    body: expect.stringMatching(/^\[.+\] 任务已完成$/) as string,
  });

  // The notice has to open its session again although the tab was closed. The unread mark is
  // awaited only once the window has its focus back.
  notices.shown[0]!.click();
  await expect.poll(() => sessionInFront(page)).toBe(working);
  await setFocus(page, true);
  await markOf(page, working, "未读").waitFor({ state: "detached" });
  await page.getByRole("tabpanel").getByText("做完了。").waitFor();
  expect(await messagesOf(page, "user").count()).toBe(1);

  // What has ended is no news after the next reload.
  await page.reload();
  await composerOf(page).waitFor();
  await markOf(page, streaming, "等待你处理").waitFor();
  await page.getByRole("tabpanel").getByText("做完了。").waitFor();
  expect(await timesShown(page, "做完了。")).toBe(1);
  expect(await page.getByRole("img", { name: "未读" }).count()).toBe(0);
  // Still the two from before: neither the reload nor the request that goes on waiting has raised
  // another.
  expect(notices.shown).toHaveLength(2);

  // A session takes its waiting request along into a window of its own.
  await page.evaluate(
    (id) => window.desktopAPI.openTabInNewWindow({ id, type: "agent", sessionId: id, title: "另一个窗口" }),
    streaming,
  );
  const second = await until("the second window opens", () => riziro.windows().find((other) => other !== page));
  await page.locator(`[data-tab-id="${streaming}"]`).waitFor({ state: "detached" });
  await markOf(page, streaming, "等待你处理").waitFor();
  await expect.poll(() => isUsable(second)).toBe(true);
  await reachWithPointer(second);
  await second.getByRole("button", { name: "允许", exact: true }).click();
  await second.getByRole("tabpanel").getByText("做完了。").waitFor();
  for (const mark of ["等待你处理", "正在运行"]) await markOf(page, streaming, mark).waitFor({ state: "detached" });

  // When that window closes, the other one hears what its run waits for. Deleting the session ends the waiting.
  await send(second, "写一个文件");
  await bannerOf(second).waitFor();
  // The promise is discarded inside the page, so the call does not wait for an answer from a
  // window that is going away.
  await second.evaluate(() => void window.desktopAPI.windowClose());
  await markOf(page, streaming, "等待你处理").waitFor();
  await rowOf(page, streaming).click({ button: "right" });
  await page.getByRole("menuitem", { name: "删除会话" }).click();
  await page.getByRole("button", { name: "删除", exact: true }).click();
  await rowOf(page, streaming).waitFor({ state: "detached" });
  // A missing row alone would not show that the run has ended, so the host is asked as well.
  await expect.poll(() => page.evaluate((id) => window.desktopAPI.getAgentSessionActivity(id), streaming)).toBe(false);
});
