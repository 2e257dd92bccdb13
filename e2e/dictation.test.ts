/*
 * Dictates into the composer with a browser whose microphone is provided by the test and a speech
 * service of its own. The shortcut is pressed on a separate display, once to start and once to
 * end; in between, the first words must be seen in the dictation window. Afterwards the whole
 * sentence must stand at the caret, and the terminal must open with its own shortcut.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { startSpeechService } from "../tools/speech-service";
import { addressesFile } from "../tools/testing/addresses-file";
import { removeFolder } from "../tools/testing/remove-folder";
import { composerOf, editorOf } from "./frame/chat";
import { startDisplay } from "./frame/display";
import { browserWithMicrophone } from "./frame/microphone";
import { pressKeys } from "./frame/pressed-keys";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("words appear while they are spoken, and end up where the caret was", async ({ startAgent, skip }) => {
  const display = await startDisplay();
  if (!display) return skip("There is no program for a screen of our own.");
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-microphone-"));
  const service = await startSpeechService({
    token: "4-token",
    sentences: ["今天天气很好，我们去公园。"],
  });
  onTestFinished(async () => {
    await service.close();
    await removeFolder(folder);
  });
  const { page, riziro } = await startAgent({
    environment: {
      DISPLAY: display,
      RIZIRO_BROWSER: browserWithMicrophone(folder),
      RIZIRO_ADDRESSES: addressesFile({ speech: service.url }),
    },
    settings: {
      voiceDictation: { enabled: true, appId: "app", resourceId: "resource", accessToken: "4-token" },
    },
  });
  // Both lines must have been logged before a key is pressed, or the shortcut could come before
  // anybody listens for it.
  await riziro.logged("注册成功: voice-dictation");
  await riziro.logged("浮窗预创建完成");
  await composerOf(page).fill("他说：。");
  // Moves the caret between the colon and the full stop, so text put at the end would be noticed.
  await composerOf(page).press("ArrowLeft");

  // Pressed on the display and not through the page, so the keys do not depend on the page passing
  // them on.
  await pressKeys(display, ["Ctrl", "`"]);
  const window = await until("the window listens", () =>
    riziro.windows().find((each) => each.url().includes("voice-dictation")),
  );
  await window.getByText("今天天气").waitFor();
  await pressKeys(display, ["Ctrl", "`"]);
  // Two full stops are right: one belongs to the spoken sentence, the other stood behind the caret
  // from the start.
  await until("the words are there", async () =>
    (await editorOf(page).innerText()).includes("他说：今天天气很好，我们去公园。。"),
  );
  // The terminal has made room for that.
  await pressKeys(display, ["Ctrl", "Shift", "`"]);
  await page.locator("[data-terminal-id]").waitFor();
  expect(service.sessions[0]!.request).toMatchObject({ audio: { rate: 16_000 } });
});
