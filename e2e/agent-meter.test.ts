import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { askAgent, reply } from "./frame/agent";
import { editorOf, lastAsked } from "./frame/chat";
import { test } from "./frame/test";

const meterOf = (page: Page) => page.getByRole("button", { name: /^上下文已用/ });

test("the meter follows the provider, outlasts a restart and compacts; an old result opens whole", async ({
  startAgent,
  startRiziro,
}) => {
  const lines = "前后都是普通的一行\n".repeat(200);
  const { page, provider, riziro, cwd } = await startAgent({
    runtime: "pi",
    files: { "long.txt": `${lines}正中间的一行\n${lines}`, "short.txt": "短文".repeat(300) },
  });
  const read = (name: string) => ({ call: "Read", with: { file_path: path.join(cwd, name) } });
  expect(await meterOf(page).count()).toBe(0);
  provider.play(reply(read("long.txt")), reply({ say: "读过了。" }));
  await askAgent(page, "请读长的");
  // The first turn is old after these, and they are more than a compaction leaves as it is.
  provider.play(reply(...Array.from({ length: 200 }, () => read("short.txt"))), {
    steps: [{ say: "也读过了。" }],
    usage: { input: 84_000, output: 12 },
  });
  await askAgent(page, "请读短的");
  await expect.poll(() => meterOf(page).innerText()).toBe("42%");

  await page.getByRole("button", { name: /^执行过程：1 次/ }).click();
  await page
    .locator("[data-tool=Read]")
    .getByRole("button", { name: /long\.txt/ })
    .click();
  await page.getByText("正中间的一行").waitFor();

  await riziro.end();
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await meterOf(again).click();
  await again.getByText("84,000 tokens").waitFor();
  await again.getByRole("button", { name: "压缩上下文" }).click();
  await again.getByText("上下文已压缩").waitFor();
  await expect.poll(async () => Number.parseInt(await meterOf(again).innerText())).toBeLessThan(42);
  expect(await editorOf(again).evaluate((field) => field === document.activeElement)).toBe(true);
  await askAgent(again, "接着做");
  expect(lastAsked(provider)).toContain("用户正在试用演示模型");
});
