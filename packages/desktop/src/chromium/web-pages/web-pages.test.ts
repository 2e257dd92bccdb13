/*
 * Drives web pages made by `createWebPages` in a real headless browser; only the first test puts
 * stubs in the browser's place. The later tests share one `all`, started in `beforeAll`, and a
 * loopback server that answers as proxy for whatever host a page names. A view has no real socket:
 * `admitView` keeps the latest `connect`, and `openView` hands it a fake one that sorts what
 * arrives into pictures and news. So each of these tests calls `createViewTicket` before
 * `openView`.
 */
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ViewAction, ViewNews } from "@riziro/shared/web-view";
import type { WebSocket } from "ws";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { DevToolsSession } from "../../devtools";
import { findBrowser } from "../browser/find-browser.mjs";
import { startBrowser, type Browser } from "../browser/browser-process";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createWebPages } from "./index";

const contents: Record<string, string> = {
  "/feld": `<input><script>document.querySelector("input").focus()</script>`,
  "/lang": `<body style="height:99999px;background:linear-gradient(red, blue)">`,
  "/rahmen": `<iframe src="http://anders.test/wahl" style="position:fixed;left:100px;top:50px;border:0"></iframe>`,
  "/wahl": `<select style="position:absolute;left:20px;top:20px" onchange="document.title = this.value"><option>甲<option>乙</select>`,
};
/** Stands for the whole web: a proxy is asked for whole addresses. */
const { host: proxyAddress, close } = await startLoopbackServer((request, response) => {
  response.setHeader("content-type", "text/html; charset=utf-8");
  const path = new URL(request.url!).pathname;
  // Without a doctype the body fills the viewport, so even this empty page takes a click at 100,
  // 100. Its title is the address until then.
  response.end(contents[path] ?? `<title>${request.url}</title><body onclick="document.title = '点过'">`);
});
/** Each try is a click. */
const patient = { interval: 500 };

let folder: string;
let connectView: (socket: WebSocket) => void;
let all: ReturnType<typeof createWebPages>;

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "riziro-web-"));
  vi.stubEnv("HOME", folder);
  all = createWebPages({
    folder,
    idleMs: 200,
    async start(profileDirectory, proxyAddress) {
      const settings = { profileDirectory, proxyAddress, isHeadless: true, density: 1 };
      return { browser: await startBrowser(findBrowser().path!, settings), density: 1 };
    },
    chooseFiles: async () => [],
    look: { isDark: () => true, onChanged: () => () => {} },
    admitView(connect) {
      connectView = connect;
      return { ticket: "ticket", end: () => {} };
    },
  });
});
afterAll(async () => {
  // The browsers go first, since they load through the server and work in the folder; the folder
  // is removed last.
  await all.end();
  await close();
  vi.unstubAllEnvs();
  await removeFolder(folder);
});

/**
 * Tests spread this first and then add `width` and `height`; a later `density` overrides the 1
 * given here.
 */
const place = { kind: "place", density: 1, screenWidth: 1920, screenHeight: 1080, isShown: true } as const;

/** The window's end of a view. */
function openView() {
  const pictures: Buffer[] = [];
  const news: ViewNews[] = [];
  // Until a "message" listener is registered, whatever the test sends is dropped.
  let take: (text: Buffer) => void = () => {};
  const socket = {
    send: (message: Buffer | string) =>
      typeof message === "string" ? news.push(JSON.parse(message) as ViewNews) : pictures.push(message),
    on: (event: string, listener: typeof take) => event === "message" && (take = listener),
  };
  connectView(socket as never);
  return { pictures, news, send: (action: ViewAction) => take(Buffer.from(JSON.stringify(action))) };
}

test("a browser that hangs is replaced when somebody wants a page", async () => {
  // Only these two are faked, so the test can leap over a time limit while promises and other
  // clocks run on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const started: Browser[] = [];
  const { pages } = createWebPages({
    folder,
    idleMs: 200,
    async start() {
      const [gone, ended] = [Promise.withResolvers<never>(), Promise.withResolvers<boolean>()];
      // `end` may reject this before anybody waits for it, which would count as an unhandled
      // rejection.
      gone.promise.catch(() => {});
      const end = async () => (gone.reject(new Error(`browser ${started.length} is gone`)), ended.resolve(true));
      // Only the creation of a page hangs, until `end` rejects it; every other command is answered
      // at once with an empty object.
      const send = (name: string) => (name === "Target.createTarget" ? gone.promise : Promise.resolve({}));
      const pipe = { send, tell: send, onEvent: () => () => {} };
      const browser = { pipe, end, ended: ended.promise } as never as Browser;
      // The first browser stays silent until it is ended. The second ends as soon as it is
      // counted, so its message reads "browser 2 is gone" and the test needs no third.
      if (started.push(browser) === 2) void end();
      return { browser, density: 1 };
    },
    chooseFiles: async () => [],
    look: { isDark: () => true, onChanged: () => () => {} },
    admitView: () => ({ ticket: "", end: () => {} }),
  });
  const page = pages.open({ profile: "b", proxyAddress: "" });
  // Attached before time moves, so that the rejection finds a handler; it is awaited further down.
  const failure = expect(page).rejects.toThrow("browser 2 is gone");
  // The leap in time must wait until the timer is set, or it would have nothing to fire.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.advanceTimersByTime(20_000);
  await failure;
  expect(started).toHaveLength(2);
});

test("a window sees the page and works in it", async () => {
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  await page.devtools.send("Page.navigate", { url: "http://example.test/seite" });
  const view = openView();
  view.send({ ...place, width: 400, height: 300, density: 2 });
  // 400 by 300 at density 2 makes 800 by 600 pixels.
  await vi.waitFor(() => expect(sizeOf(view.pictures[0])).toEqual([800, 600]));

  const at = { x: 100, y: 100, button: 0, modifiers: 0, clicks: 1 };
  await vi.waitFor(async () => {
    // A document takes no press before the host knows of it.
    view.send({ kind: "pointer", event: "pressed", buttons: 1, ...at });
    view.send({ kind: "pointer", event: "released", buttons: 0, ...at });
    const { result } = await page.devtools.send("Runtime.evaluate", { expression: "document.title" });
    expect(result.value).toBe("点过");
  });
  page.close();
});

test("the rest of a sentence reaches no document that comes unasked in the middle of it", async () => {
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  const written = async () => {
    // Gives false while the document still loads, which matches neither the empty string nor a row
    // of letters, so the waiting goes on.
    const expression = "document.readyState === 'complete' && document.querySelector('input').value";
    return (await page.devtools.send("Runtime.evaluate", { expression })).result.value as unknown;
  };
  const go = (site: string) => page.devtools.send("Page.navigate", { url: `http://${site}.test/feld` });
  await go("eins");
  await vi.waitFor(async () => expect(await written()).toBe(""));
  const view = openView();
  const press = (key: string, text = key) =>
    view.send({
      kind: "key",
      event: "pressed",
      key,
      code: "",
      keyCode: 65,
      location: 0,
      isRepeat: false,
      modifiers: 0,
      text,
    });
  const replaced = () => view.news.filter(({ kind }) => kind === "replaced").length;

  /** A document takes no key before the host knows of it. */
  const reaches = (key: string) =>
    vi.waitFor(async () => {
      press(key);
      // Each try presses once more, so the field may hold "aaa". The pattern allows repeats but no
      // other letter, which also shows that nothing pressed earlier slipped in.
      expect(await written()).toMatch(new RegExp(`^${key}+$`));
    });
  await reaches("a");
  // Not awaited: the keys below must fall while the old document gives way to the new one.
  const left = go("zwei");
  // Types on until the view tells of the replacement, giving up after 300 presses with 10 ms
  // between them.
  for (let count = 0; count < 300 && replaced() === 0; count++) {
    press("b");
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  // Pressed after the news but before the window has answered it, so this key must be lost as
  // well.
  press("c");
  expect(page.isBusy).toBe(true);
  await left;
  // The new field is empty: neither a "b" nor the "c" has reached it.
  await vi.waitFor(async () => expect(await written()).toBe(""));
  // The window's answer; from here on keys count for the new document.
  view.send({ kind: "replaced" });
  await reaches("d");

  // After Enter a new document is no surprise. "e" arrives without any answer from the window, and
  // the count of replacements stays at 1.
  press("Enter", "\r");
  await go("drei");
  await vi.waitFor(async () => expect(await written()).toBe(""));
  await reaches("e");
  expect(replaced()).toBe(1);
  page.close();
});

function sizeOf(picture: Buffer | undefined): [width: number, height: number] | undefined {
  // A PNG has its name in bytes 1 to 3, then the width at 16 and the height at 20, each in four
  // bytes.
  if (picture?.toString("latin1", 1, 4) === "PNG") return [picture.readUInt32BE(16), picture.readUInt32BE(20)];
  // In a JPEG it stands behind the mark of its frame.
  const frame = picture?.indexOf(Buffer.from([0xff, 0xc0])) ?? -1;
  // After the two bytes of the mark come two of length and one of precision, so the height is at 5
  // and the width at 7. No picture, or none with this mark, gives undefined.
  return frame < 0 ? undefined : [picture!.readUInt16BE(frame + 7), picture!.readUInt16BE(frame + 5)];
}

test("a page that stands still is drawn anew when its place has another size", async () => {
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  await page.devtools.send("Page.navigate", { url: "http://example.test/seite" });
  const view = openView();
  for (const [width, height] of [
    [529, 783],
    [529, 751],
    [529, 706],
    [700, 706],
  ] as const) {
    view.send({ ...place, width, height });
    await vi.waitFor(() => {
      // Every try reports the last picture as drawn, as a window would, before it looks at the
      // newest.
      view.send({ kind: "drawn" });
      expect(sizeOf(view.pictures.at(-1))).toEqual([width, height]);
    });
  }
  page.close();
});

test("on a dense screen a page that scrolls has simple pictures, and a sharp one when it rests", async () => {
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  await page.devtools.send("Page.navigate", { url: "http://example.test/lang" });
  const view = openView();
  view.send({ ...place, width: 400, height: 300, density: 2 });
  // The widths tell the two kinds apart: 400 is a picture at density 1, 800 one at density 2.
  const seen = () => new Set(view.pictures.map((picture) => sizeOf(picture)?.[0]));
  await vi.waitFor(() => {
    view.send({ kind: "drawn" });
    // Repeated with every try, so that the page keeps scrolling until a simple picture has come.
    view.send({ kind: "wheel", x: 50, y: 50, deltaX: 0, deltaY: 10, modifiers: 0 });
    expect(seen()).toContain(400);
  });
  // No wheel turns any more, so the newest picture must become the sharp one.
  await vi.waitFor(() => {
    view.send({ kind: "drawn" });
    expect(sizeOf(view.pictures.at(-1))).toEqual([800, 600]);
  });
  page.close();
});

test("a list that a frame of another site shows is opened and answered by the window", async () => {
  const page = await all.pages.open({ profile: "a", proxyAddress });
  page.createViewTicket();
  const view = openView();
  let frameSession: DevToolsSession | undefined;
  // Set up before the navigation, so that the frame's session is caught when the frame appears.
  await page.prepareParts(async ({ kind, devtools }) => void (kind === "frame" && (frameSession = devtools)));
  await page.devtools.send("Page.navigate", { url: "http://example.test/rahmen" });
  view.send({ ...place, width: 600, height: 400 });
  // The frame lies at 100, 50 and the list at 20, 20 within it, so the list begins at 120, 70 of
  // the page and this point falls inside it.
  const at = { kind: "pointer", x: 130, y: 80, button: 0, modifiers: 0, clicks: 1 } as const;

  const choice = await vi.waitFor(() => {
    view.send({ ...at, event: "pressed", buttons: 1 });
    view.send({ ...at, event: "released", buttons: 0 });
    const asked = view.news.findLast(({ kind }) => kind === "choice");
    expect(asked).toMatchObject({ choice: { type: "list", value: "0", area: { x: 120, y: 70 } } });
    return asked;
  }, patient);
  expect(choice).toMatchObject({ choice: { options: [{ label: "甲" }, { label: "乙" }] } });

  // Values are positions in the list: "0" was 甲, "1" is 乙.
  view.send({ kind: "choose", value: "1", isFinal: true });
  await vi.waitFor(async () => {
    // The list's `onchange` sets the title of the frame's own document, so the frame's session is
    // asked and not the page's.
    const { result } = await frameSession!.send("Runtime.evaluate", { expression: "document.title" });
    expect(result.value).toBe("乙");
  });
  page.close();
});
