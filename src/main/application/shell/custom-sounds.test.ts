/*
 * Calls the sound handlers as a page would, against a real folder and settings file: one sound is
 * added, played, chosen for an event and removed again, with refused requests in between.
 */
import { mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createSettingsStore } from "@riziro/storage/settings";
import { expect, test } from "vitest";
import { registerCustomSounds } from "./custom-sounds";

test("a sound of one's own is kept, played and removed, and the events that used it forget it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-sounds-"));
  const desktop = createMemoryDesktop({});
  const settings = createSettingsStore({ path: join(folder, "settings.json"), secrets: {} as never });
  const directory = join(folder, "sounds");
  registerCustomSounds({ messages: desktop.messages, settings, directory });
  const { page } = await desktop.windows.open({ address: desktop.schemes.addressOf("app", "") });

  writeFileSync(join(folder, "叮.MP3"), "abc");
  // The label comes back trimmed and the extension keeps its capitals; its type is still found
  // below, where YWJj is abc in base64.
  const sound = await page.call("notification-sound:add", join(folder, "叮.MP3"), " 叮 ");
  expect(sound).toMatchObject({ label: "叮", fileName: expect.stringMatching(/\.MP3$/) });
  expect(await page.call("notification-sound:get-url", sound.fileName)).toBe("data:audio/mpeg;base64,YWJj");
  await expect(page.call("notification-sound:get-url", "../settings.json")).rejects.toThrow("音效文件不存在");
  await expect(page.call("notification-sound:add", join(folder, "settings.json"), "")).rejects.toThrow(
    "不支持的音频格式",
  );

  // Only the choice of the removed sound may go; the one for exitPlanMode has to stay.
  settings.update({ notificationSounds: { taskComplete: sound.id, exitPlanMode: "lite" } });
  expect(await page.call("notification-sound:remove", sound.id)).toEqual([]);
  expect(settings.get().notificationSounds).toEqual({ exitPlanMode: "lite" });
  expect(readdirSync(directory)).toEqual([]);

  // A page can write any name into the settings.
  settings.update({ customNotificationSounds: [{ id: "x", label: "x", fileName: "../叮.MP3", addedAt: 0 }] });
  // The name lacks the form of a generated one, so the file outside the sounds folder is left
  // alone and only the entry goes.
  await page.call("notification-sound:remove", "x");
  expect(readdirSync(folder)).toContain("叮.MP3");
});
