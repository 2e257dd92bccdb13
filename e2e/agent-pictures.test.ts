import { onTestFinished } from "vitest";
import { startPictureService } from "../tools/picture-service";
import { askAgent, reply, turnHasEnded } from "./frame/agent";
import { send } from "./frame/chat";
import { test } from "./frame/test";

test("a person watches an agent's picture come, and finds it again after a restart", async ({
  startAgent,
  startRiziro,
}) => {
  const key = "sk-picture-key";
  const service = await startPictureService({ key, drawingMs: 3000 });
  onTestFinished(service.close);
  const { page, provider, riziro } = await startAgent();
  await page.evaluate(
    async (credentials) => {
      await window.desktopAPI.updateChatToolCredentials("gpt-image", credentials);
      await window.desktopAPI.updateChatToolState("gpt-image", { enabled: true });
    },
    { apiKey: key, mode: "byok", baseUrl: service.url },
  );
  const draw = (prompt: string) => ({ call: "generate_image", with: { prompt, size: "1536x1024" } });
  provider.play(reply(draw("一盆小葱，放在朝南的窗台上")), reply({ say: "画好了。" }));
  await send(page, "画一盆小葱");
  const progress = page.getByRole("status").filter({ hasText: "正在生成图片" });
  await progress.getByText(/^文本生图 · 1536×1024 · \d+ 秒$/).waitFor();
  await turnHasEnded(page);
  const picture = page.getByRole("button", { name: /^预览 generated-image-/ });
  await picture.waitFor();
  await progress.waitFor({ state: "detached" });
  provider.play(reply({ say: "不客气。" }));
  await askAgent(page, "谢谢");

  await page.close({ runBeforeUnload: true });
  await riziro.exit;
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await again
    .getByRole("button", { name: /^预览 generated-image-/ })
    .getByRole("img")
    .waitFor();
});
