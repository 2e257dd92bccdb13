/*
 * Lets an outside program hand tasks to the app over a local port, using the very commands that
 * the app shows as examples. The person turns the service on and adds a program, and the test runs
 * the shown commands in a shell. It then checks that a web page in a browser gets nowhere with the
 * same port. Revoking the program comes last, since the submit command must work before it and be
 * turned down after it.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { findBrowser } from "@riziro/desktop/chromium";
import { chromium, type Page } from "playwright-core";
import { expect } from "vitest";
import { freePort } from "../tools/testing/loopback-server";
import { reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const run = promisify(execFile);
/** As somebody does who pastes it into a terminal. */
const paste = async (code: string) => (await run("bash", ["-c", code.replaceAll("curl ", "curl -s ")])).stdout;
/**
 * The dialog opened last lies on top. Its blocks are read by position: token, submit command,
 * follow command.
 */
const examples = (page: Page) => page.getByRole("dialog").last().locator("pre").allInnerTexts();

test("a person lets a program in, and its task runs as the example says", async ({ startAgent }) => {
  // Picked before the start, so that the test knows the address the settings have to show.
  const port = await freePort();
  const { page, provider, riziro } = await startAgent({ environment: { RIZIRO_AGENT_FABRIC_PORT: String(port) } });
  await openSettings(page, "Agent");
  await page.getByRole("switch", { name: "接收其他程序的任务" }).click();
  await page.getByText(`其他程序可以连接 http://127.0.0.1:${port}`).waitFor();
  await page.getByRole("button", { name: "添加程序" }).click();
  await page.getByLabel("名称").fill("夜间检查");
  await page.keyboard.press("Enter");
  await page.getByText("令牌只显示这一次").waitFor();
  const [token, submit, follow] = await examples(page);
  expect(submit).toContain(token);
  await page.getByRole("button", { name: "已保存令牌" }).click();

  provider.play(reply({ say: "这里什么都没有" }));
  // The same command is pasted twice, one after the other. The second answer must be marked as a
  // duplicate of the first.
  const answers = [await paste(submit!), await paste(submit!)].map((answer) => JSON.parse(answer).payload);
  expect(answers.map(({ deduplicated }) => deduplicated)).toEqual([false, true]);
  // paste returns when the command exits, so the event stream has to end once the task is
  // completed.
  const followed = await paste(follow!);
  expect(followed).toContain("event: task.completed");
  expect(followed).toContain('"summary":"这里什么都没有"');

  // The person sees what was done in their name.
  await page.keyboard.press("Escape");
  await page.getByText("[Fabric] 看看这个工作区").first().click();
  await messagesOf(page, "assistant").getByText("这里什么都没有").waitFor();

  const installed = findBrowser();
  const browser = await chromium.launch({ executablePath: "path" in installed ? installed.path : "" });
  try {
    const stranger = await browser.newPage();
    const attempt = (address: string) =>
      stranger.evaluate(
        (url) =>
          fetch(url).then(
            (response) => response.text(),
            () => "refused",
          ),
        address,
      );
    // The blank page has another origin than the service, so the browser must keep the answer from
    // its script.
    expect(await attempt(`http://127.0.0.1:${port}/v1/health`)).toBe("refused");
    // A name that leads to this machine makes the service part of the page's own site.
    const answer = await stranger.goto(`http://rebound.localhost:${port}/v1/health`);
    expect(answer!.status()).toBe(403);
    // This address is relative to the page just opened, so it has the same origin and the script
    // can read the answer. What it reads must be a refusal.
    expect(await attempt("/v1/health")).toContain("CALLER_NOT_PAIRED");
  } finally {
    await browser.close();
  }

  await openSettings(page, "Agent");
  await page.getByRole("button", { name: "撤销「夜间检查」" }).click();
  await page.getByRole("button", { name: "撤销", exact: true }).last().click();
  await page.getByRole("button", { name: "撤销「夜间检查」" }).waitFor({ state: "detached" });
  // The service is still running, so the command succeeds and prints the refusal. After the stop
  // below nobody listens, and the command itself fails.
  expect(await paste(submit!)).toContain("配对已撤销");
  await riziro.stop();
  await expect(paste(submit!)).rejects.toThrow();
});
