import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { startPictureService } from "../tools/picture-service";
import { pngOf } from "../tools/sample-files/png";
import { askAgent, reply, turnHasEnded } from "./frame/agent";
import { send } from "./frame/chat";
import { test } from "./frame/test";

/** Nothing is drawn before `isSeen`. */
async function connectPictures(page: Page, isSeen: Promise<void>) {
  const key = "sk-picture-key";
  const service = await startPictureService({ key, after: isSeen });
  onTestFinished(service.close);
  await page.evaluate(
    async (credentials) => {
      await window.desktopAPI.updateChatToolCredentials("gpt-image", credentials);
      await window.desktopAPI.updateChatToolState("gpt-image", { enabled: true });
    },
    { apiKey: key, mode: "byok", baseUrl: service.url },
  );
  return service;
}

test("a person watches an agent's picture come, and finds it again after a restart", async ({
  startAgent,
  startRiziro,
}) => {
  const { page, provider, riziro, cwd } = await startAgent();
  const progressIsSeen = Promise.withResolvers<void>();
  const service = await connectPictures(page, progressIsSeen.promise);
  const draw = (prompt: string) => ({ call: "generate_image", with: { prompt, size: "1536x1024" } });
  provider.play(reply(draw("一盆小葱，放在朝南的窗台上")), reply({ say: "画好了。" }));
  await send(page, "画一盆小葱");
  const progress = page.getByRole("status").filter({ hasText: "正在生成图片" });
  await progress.getByText(/^文本生图 · 1536×1024 · \d+ 秒$/).waitFor();
  progressIsSeen.resolve();
  await turnHasEnded(page);
  const picture = page.getByRole("button", { name: /^预览 generated-image-/ });
  await picture.waitFor();
  await progress.waitFor({ state: "detached" });
  writeFileSync(path.join(cwd, "窗台.png"), pngOf([230, 150, 90]));
  provider.play(reply({ call: "send_local_image", with: { path: "窗台.png" } }), reply({ say: "这就是那个窗台。" }));
  await askAgent(page, "窗台什么样？");
  await page.getByRole("button", { name: "预览 窗台.png" }).getByRole("img").waitFor();

  service.failures.push({ status: 503, message: "画笔断了" });
  provider.play(reply(draw("一盆薄荷")), reply({ say: "没有画成。" }));
  await askAgent(page, "再画一盆薄荷");
  await page.getByRole("status").filter({ hasText: "画笔断了" }).getByRole("button", { name: "重试" }).click();
  await picture.nth(1).waitFor();

  await page.close({ runBeforeUnload: true });
  await riziro.exit;
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await again
    .getByRole("button", { name: /^预览 generated-image-/ })
    .last()
    .getByRole("img")
    .waitFor();
});

test("a picture that a sub-agent has ordered is shown like the agent's own", async ({ startAgent }) => {
  const { page, provider } = await startAgent({ runtime: "claude", permissionMode: "bypassPermissions" });
  const progressIsSeen = Promise.withResolvers<void>();
  await connectPictures(page, progressIsSeen.promise);
  const task = {
    description: "画图",
    prompt: "画一盆小葱",
    subagent_type: "general-purpose",
    run_in_background: false,
  };
  const draw = { call: "mcp__agent-gpt-image__generate_image", with: { prompt: "一盆小葱", size: "1536x1024" } };
  provider.play(reply({ call: "Agent", with: task }), reply(draw), reply({ say: "画好了" }), reply({ say: "完成。" }));
  await send(page, "让别人画一盆小葱");
  await page.getByRole("status").filter({ hasText: "正在生成图片" }).waitFor();
  progressIsSeen.resolve();
  await turnHasEnded(page);
  await page.getByRole("button", { name: /^预览 generated-image-/ }).waitFor();
});
