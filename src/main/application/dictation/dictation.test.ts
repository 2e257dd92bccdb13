/*
 * Runs a whole dictation on a desktop held in memory: the key is pressed through toggle, then the
 * page sends its commit message. No start message is sent, so no sound or socket is involved, only
 * the way of the finished text.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { SettingsStore } from "@riziro/storage/settings";
import { expect, test, vi } from "vitest";
import { createDictation } from ".";

test("where the window that listens may have the keys, it goes before words are typed, and comes back when that fails", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const desktop = createMemoryDesktop();
  const settings = { get: () => ({ voiceDictation: { enabled: true } }) } as unknown as SettingsStore;
  const [http, address] = [{ openSocket: vi.fn() }, ""];
  const dictation = createDictation({
    desktop,
    settings,
    http,
    address,
    // Without a window of ours, and with outputMode left at its default "auto", the text goes to
    // pasteText.
    focusedWindow: () => undefined,
    mainWindow: () => undefined,
  });
  dictation.registerHandlers(desktop);
  const speak = async (text: string) => {
    await dictation.toggle();
    await desktop.windows.all()[0]!.page.call("voice-dictation:commit", { text });
  };
  const paste = vi.spyOn(desktop.system, "pasteText").mockImplementation(async () => {
    expect(desktop.windows.all()).toEqual([]);
  });
  await speak("今天天气很好");
  expect(paste).toHaveBeenCalledWith("今天天气很好");

  // This takes the place of the mock above, so the second paste fails and the window must be back
  // with the error.
  paste.mockRejectedValue(new Error("no"));
  await speak("我们去公园");
  const [message] = desktop.windows.all()[0]!.page.received("voice-dictation:state");
  expect(message).toMatchObject([{ status: "error", message: "自动粘贴失败，已复制到剪贴板" }]);
});
