/*
 * Drives a real headless browser through the desktop runtime and checks the life of its windows.
 * The tests cover bounds and states, refused closes, windows that end while they open, and the end
 * of the browser after its host is killed. A fresh profile folder serves each test and is removed
 * afterwards, so the first two tests wait for the application's end before they return.
 */
import { spawn } from "node:child_process";
import { mkdtemp, readlink, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WindowClosedError, type DesktopRuntime, type DesktopWindow } from "../runtime";
import { findBrowser, startChromiumDesktop } from "./index";
import { commandLineOf } from "./browser/left-over-browser";

/**
 * Looked up once, before HOME is replaced, because on macOS the search includes the Applications
 * folder under HOME.
 */
const browserPath = findBrowser().path!;
let profileDirectory: string;
beforeEach(async () => {
  profileDirectory = await mkdtemp(path.join(tmpdir(), "riziro-profile-"));
  // The host process in the last test inherits this environment too.
  vi.stubEnv("HOME", profileDirectory);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // Retries help when a process that is just ending still holds or writes files in the folder.
  await rm(profileDirectory, { recursive: true, maxRetries: 5 });
});

/**
 * The name travels as the path of the address and comes back as the page's title. Waiting for
 * "loaded" lets a test read that title at once.
 */
async function openPage(desktop: DesktopRuntime, name: string): Promise<DesktopWindow> {
  const bounds = { x: -20, y: 40, width: 700, height: 500 };
  const window = await desktop.windows.open({ address: desktop.schemes.addressOf("app", name), bounds });
  await new Promise<void>((resolve) => window.on("loaded", resolve));
  return window;
}

test("windows open, move, refuse to close and end with the application", async () => {
  const desktop = await startChromiumDesktop({ profileDirectory, browserPath, isHeadless: true });
  desktop.schemes.serve("app", ({ path: name }) => ({
    status: 200,
    headers: { "content-type": "text/html; charset=utf-8" },
    body: `<title>${name}</title><script>console.warn("画好了", innerWidth > 0)</script>`,
  }));
  const lines: unknown[] = [];
  const events: string[] = [];
  desktop.application.onAllWindowsClosed(() => events.push("all closed"));
  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));

  const first = await openPage(desktop, "第一页");
  first.on("console", ({ level, text }) => lines.push([level, text]));
  first.on("closed", () => events.push("closed"));
  expect(first.title).toBe("第一页");
  expect(first.state.normalBounds).toEqual({ x: -20, y: 40, width: 700, height: 500 });

  await first.maximize();
  await first.minimize();
  // Minimizing does not clear the maximized flag; both hold together until setBounds ends them.
  expect(first.state).toMatchObject({ isMaximized: true, isMinimized: true });
  await first.setBounds({ x: 30, y: 40, width: 640, height: 480 });
  expect(first.state).toEqual({
    isMaximized: false,
    isMinimized: false,
    isFullScreen: false,
    normalBounds: { x: 30, y: 40, width: 640, height: 480 },
  });
  await first.reload();
  // The listener was added after the first load, so the only line expected is the one from the
  // reload. The two console arguments arrive joined as one text.
  await vi.waitFor(() => expect(lines).toEqual([["warning", "画好了 true"]]));

  const second = await openPage(desktop, "second");
  await first.focus();
  expect([first.isFocused, second.isFocused]).toEqual([true, false]);

  // It refuses only after an await, so the runtime must wait for the handler's promise before it
  // decides to close.
  const refuse = vi.fn(async (request: { prevent(): void }) => {
    await Promise.resolve();
    request.prevent();
  });
  const release = first.on("close-requested", refuse);
  // Round 0 closes the window and expects one call in all; round 1 quits the application and
  // expects two. Both must leave the first window open.
  for (const [index, end] of [() => first.close(), () => desktop.application.quit()].entries()) {
    end();
    await vi.waitFor(() => expect(refuse).toHaveBeenCalledTimes(index + 1));
    // The answer has been taken by the time that the browser has answered something else.
    await first.restore();
    expect(first.isClosed).toBe(false);
  }
  // Without this the quit below would be refused again and the wait for the end would never
  // finish.
  release();
  await second.destroy();
  expect(desktop.windows.all()).toEqual([first]);
  desktop.application.quit();
  await ended;
  // Destroying the second window adds nothing here: it has no listener, and the first window was
  // still open.
  expect(events).toEqual(["closed", "all closed"]);
});

test("a window that closes or fails while it opens", async () => {
  const desktop = await startChromiumDesktop({ profileDirectory, browserPath, isHeadless: true });
  const address = desktop.schemes.addressOf("app", "");
  const allClosed = vi.fn();
  desktop.application.onAllWindowsClosed(allClosed);

  // An error thrown by the bounds callback must reach the caller of open and leave no window in
  // the list. Such a failure does not count as all windows having closed.
  const failing = desktop.windows.open({
    address,
    bounds() {
      throw new Error("没有显示器");
    },
  });
  await expect(failing).rejects.toThrow("没有显示器");
  expect(desktop.windows.all()).toEqual([]);
  expect(allClosed).not.toHaveBeenCalled();

  const opening = desktop.windows.open({ address });
  // The window is listed as soon as open is called, before its promise settles, so it can be
  // destroyed halfway.
  void desktop.windows.all()[0]!.destroy();
  await expect(opening).rejects.toThrow(WindowClosedError);
  expect(allClosed).toHaveBeenCalledOnce();

  const window = await desktop.windows.open({ address });
  // Not awaited, so that maximize meets a window that is still on its way out.
  void window.destroy();
  await expect(window.maximize()).rejects.toThrow(WindowClosedError);
  expect(allClosed).toHaveBeenCalledTimes(2);

  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
  const late = desktop.windows.open({ address });
  desktop.application.quit();
  await expect(late).rejects.toThrow(WindowClosedError);
  await ended;
});

test.skipIf(process.platform === "win32")("the browser ends with its host, however that ends", async () => {
  // The host is a process of its own so that it can be killed without the test. JSON.stringify
  // turns the paths into valid literals inside the program text.
  const program = `
    const { runnerImport } = await import("vite");
    const { module } = await runnerImport(${JSON.stringify(path.join(import.meta.dirname, "index.ts"))}, { configFile: false });
    await module.startChromiumDesktop(${JSON.stringify({ profileDirectory, browserPath, isHeadless: true })});
    console.log("started");`;
  const host = spawn(process.execPath, ["--input-type=module", "--eval", program], { stdio: ["ignore", "pipe", 2] });
  await new Promise((resolve) => host.stdout!.once("data", resolve));
  const lock = await readlink(path.join(profileDirectory, "SingletonLock"));
  // The link's target ends in the process number, as in "my-host-4711". A host name may contain
  // dashes too, hence the last part.
  const browser = Number(lock.split("-").at(-1));
  // Proves that the number belongs to this profile's browser; otherwise the empty command line
  // below would show nothing.
  expect(await commandLineOf(browser)).toContain(profileDirectory);
  // SIGKILL gives the host no chance to clean up, so the browser has to end without its help.
  host.kill("SIGKILL");
  await vi.waitFor(async () => expect(await commandLineOf(browser)).toBe(""));
});
