/*
 * Checks hidden pages against a real background browser: the size of their pictures, the height of
 * their content, and what happens when that browser is killed or no longer needed. The steps of
 * the single test build on one another and share one desktop.
 */
import { mkdtemp, readlink, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WindowClosedError, type DesktopRuntime } from "../runtime";
import { findBrowser, startChromiumDesktop } from "./index";
import { commandLineOf } from "./browser/left-over-browser";

let profileDirectory: string;
let desktop: DesktopRuntime;
beforeAll(async () => {
  profileDirectory = await mkdtemp(path.join(tmpdir(), "riziro-profile-"));
  vi.stubEnv("HOME", profileDirectory);
  // The short idle time lets the last step see the background browser end soon after its last page
  // closes.
  desktop = await startChromiumDesktop({
    profileDirectory,
    browserPath: findBrowser().path!,
    isHeadless: true,
    backgroundIdleMs: 200,
  });
  desktop.schemes.serve("app", () => ({
    status: 200,
    headers: { "content-type": "text/html; charset=utf-8" },
    body: "<body>中文",
  }));
});
afterAll(async () => {
  // Listens before quitting so that the end cannot be missed, and the folder is removed only after
  // it.
  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
  desktop.application.quit();
  await ended;
  vi.unstubAllEnvs();
  await rm(profileDirectory, { recursive: true, maxRetries: 5 });
});

const view = { width: 300, height: 200 };
const browserId = async () => {
  const lock = path.join(profileDirectory, "riziro/background/SingletonLock");
  // A missing link reads as "-0" and gives 0 instead of an error.
  return Number((await readlink(lock).catch(() => "-0")).split("-").at(-1));
};
/**
 * A PNG starts with an 8-byte signature, then the length and type of its first chunk, 4 bytes
 * each. So the width is at byte 16 and the height at 20, both big-endian.
 */
const sizeOf = (png: Uint8Array) => [16, 20].map((at) => Buffer.from(png).readUInt32BE(at));

test("hidden pages are drawn by a browser that is there only for them", async () => {
  const address = desktop.schemes.addressOf("app", "");
  const page = await desktop.hiddenPages.open({ content: { address }, view });
  expect(sizeOf(await page.capture({ format: "png" }))).toEqual([300, 200]);
  await page.setView({ width: 400, height: 100 });
  expect(sizeOf(await page.capture({ format: "png" }))).toEqual([400, 100]);

  // If scripts ran, this one would remove the body, and the height of 20000 would be lost.
  const document = `<!doctype html><body style="margin: 0; height: 20000px"><script>document.body.remove()</script>`;
  const tall = await desktop.hiddenPages.open({ content: { document }, view: { ...view, scale: 2 } });
  expect(await tall.contentHeight(1_000)).toBe(20_000);
  // The last 1000 pixels of the page, far below the 200 of the view. The area counts in page
  // pixels, so scale 2 doubles the picture to 600 by 2000.
  const area = { x: 0, y: 19_000, width: 300, height: 1_000 };
  expect(sizeOf(await tall.capture({ format: "png", area }))).toEqual([600, 2_000]);

  // Nothing tells on Windows which process to kill.
  if (process.platform === "win32") return;
  const killed = await browserId();
  process.kill(killed, "SIGKILL");
  // The death of the browser closes its pages without any call from here.
  await vi.waitFor(() => expect(page.isClosed).toBe(true));
  await expect(tall.capture({ format: "png" })).rejects.toThrow(WindowClosedError);

  // Opening again must start another browser, since the former one is dead.
  const next = await desktop.hiddenPages.open({ content: { document }, view });
  const id = await browserId();
  expect(id).not.toBe(killed);
  // This was the new browser's only page, so it is now idle and ends by itself.
  next.close();
  await vi.waitFor(async () => expect(await commandLineOf(id)).toBe(""));
});
