/*
 * Checks the memory desktop from both of its sides: the application's, through messages, windows
 * and services, and that of the page or person, through window.page and userCloses. Each test
 * builds its own desktop, so no windows, prepared answers or missing abilities pass from one test
 * to the next. Where an effect may come later than the call that causes it, the test waits for it
 * with vi.waitFor.
 */
import { expect, test, vi } from "vitest";
import { WindowClosedError } from "../runtime";
import { createMemoryDesktop } from "./desktop";

const address = "app:///index.html";

test("a page's calls and their answers cross as copies, errors with message and code", async () => {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address });
  const answer = { ok: true };
  let seen: unknown;
  desktop.messages.onNotice("window:move-reply", (request, id, result) => (seen = { request, id, result }));
  desktop.messages.handle("settings:get-system-theme", () => answer as never);
  desktop.messages.handle("window:close", () => {
    // The extra property is there to be lost: of this error only the message and the code may
    // reach the page.
    throw Object.assign(new TypeError("不行"), { code: "EBUSY", secret: 1 });
  });

  // The undefined property matters: toStrictEqual tells it from an absent one, so a copy by way of
  // JSON, which drops it, would fail here.
  const sent = { tab: null, left: undefined };
  window.page.notify("window:move-reply", "handoff", sent);
  expect(seen).toStrictEqual({ request: { window }, id: "handoff", result: { tab: null, left: undefined } });
  expect((seen as { result: unknown }).result).not.toBe(sent);

  const received = await window.page.call("settings:get-system-theme");
  expect(received).toEqual(answer);
  expect(received).not.toBe(answer);

  const refusal = await window.page.call("window:close").catch((error: unknown) => error);
  expect(refusal).toMatchObject({ message: "不行", code: "EBUSY" });
  expect(refusal).not.toHaveProperty("secret");
  // Nothing handles this name, so the page's call must reject instead of waiting forever.
  await expect(window.page.call("updater:acknowledge")).rejects.toThrow("此功能尚未提供");
});

test("pushes reach the pages of open windows", async () => {
  const desktop = createMemoryDesktop();
  const [first, second] = [await desktop.windows.open({ address }), await desktop.windows.open({ address })];
  const listener = vi.fn();
  first.page.on("settings:system-theme-changed", listener);
  desktop.messages.sendToAll("settings:system-theme-changed", true);
  desktop.messages.sendToOthers(first, "settings:system-theme-changed", false);
  expect(first.page.received("settings:system-theme-changed")).toEqual([[true]]);
  expect(second.page.received("settings:system-theme-changed")).toEqual([[true], [false]]);
  // What a page received can be read at once, but its listener may run later, hence the wait. The
  // false went only to the second page, so one call is all that may come.
  await vi.waitFor(() => expect(listener.mock.calls).toEqual([[true]]));
});

test("a window closes when nobody prevents it, and a quit closes them all", async () => {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address, bounds: { width: 800, height: 600 } });
  const events: string[] = [];
  const record = (event: string) => () => void events.push(event);
  let mayClose = false;
  window.on("close-requested", async (request) => {
    // The refusal comes only after an await, so the window has to wait for its asynchronous
    // listeners before it decides to close.
    await Promise.resolve();
    if (!mayClose) request.prevent();
  });
  window.on("closed", record("closed"));
  desktop.application.onAllWindowsClosed(record("all closed"));
  desktop.application.onEnded(record("ended"));
  const release = desktop.application.onQuitRequested((quit) => quit.cancel());

  await window.userCloses();
  desktop.application.quit();
  // The person's attempt was prevented and the quit was cancelled, so the window must still be
  // open and obey.
  await window.setBounds({ x: 5, y: 6, width: 700, height: 500 });
  expect(window.state.normalBounds).toEqual({ x: 5, y: 6, width: 700, height: 500 });
  expect(events).toEqual([]);

  mayClose = true;
  release();
  desktop.application.quit();
  // quit returns before the windows are closed. The order counts: the window goes first, then the
  // application hears that none is left, and the end comes last.
  await vi.waitFor(() => expect(events).toEqual(["closed", "all closed", "ended"]));
  expect(desktop.windows.all()).toEqual([]);
  for (const late of [window.maximize(), window.setFullScreen(false), window.focus()]) {
    await expect(late).rejects.toThrow(WindowClosedError);
  }
});

test("services answer from memory and can be missing", async () => {
  const desktop = createMemoryDesktop({ missing: [["clipboard-images", "没有图片剪贴板"]] });
  desktop.dialogs.answerNext("openFiles", ["/a"]);
  expect(await desktop.dialogs.openFiles({ title: "选择" })).toEqual(["/a"]);
  // The prepared answer served one question only; the next one gets the empty list.
  expect(await desktop.dialogs.openFiles({})).toEqual([]);
  expect(await desktop.dialogs.showMessage({ kind: "info", title: "", text: "", buttons: ["好", "取消"] })).toBe(1);
  expect(desktop.dialogs.asked("openFiles")).toEqual([{ title: "选择" }, {}]);

  await expect(desktop.clipboard.writeImage(new Uint8Array())).rejects.toThrow("没有图片剪贴板");
  const sealed = desktop.secureStorage.encrypt("密钥");
  expect(desktop.secureStorage.decrypt(sealed)).toBe("密钥");
  // The ability goes missing after the text was sealed: availability is looked up at each call,
  // not once at creation.
  desktop.missing.set("secure-storage", "没有钥匙串");
  expect(desktop.secureStorage.isAvailable()).toBe(false);
  expect(() => desktop.secureStorage.decrypt(sealed)).toThrow("没有钥匙串");

  await expect(desktop.system.openExternal("file:///etc/passwd")).rejects.toThrow("不支持");
});

test("a scheme answers the addresses that it formed", async () => {
  const desktop = createMemoryDesktop();
  desktop.schemes.serve("riziro-skin", (request) => ({ status: 200, body: `${request.host} ${request.path}` }));
  // The question mark belongs to the path. Unescaped it would begin a query and cut the path to
  // "图/a", so this shows that addressOf and load undo each other.
  const found = await desktop.schemes.load(desktop.schemes.addressOf("riziro-skin", "图/a?b.png", "dawn"));
  expect(found.body).toBe("dawn 图/a?b.png");
});
