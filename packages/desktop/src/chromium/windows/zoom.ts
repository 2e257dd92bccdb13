/**
 * The size of all that our windows show. When the person changes it, a browser puts a bubble over the page. So the page
 * takes these keys and the wheel, and the browser learns the size as a setting, which it announces to nobody and keeps.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Browser } from "../browser/browser-process";
import { openHiddenPage, type HiddenPage } from "../browser/hidden-page";
import { watchBinding } from "./page-watch";

/** Runs in every document, after the page's own listeners: what they use is not for us. */
export const zoomScript = `
if (window === top) {
  const steps = { "+": 1, "=": 1, "-": -1, "_": -1, "0": 0 };
  const zoom = (event, step) => {
    event.preventDefault();
    ${watchBinding}(JSON.stringify({ kind: "zoom", step }));
  };
  addEventListener("keydown", (event) => {
    if (event.defaultPrevented || event.altKey || !(event.ctrlKey || event.metaKey)) return;
    if (Object.hasOwn(steps, event.key)) zoom(event, steps[event.key]);
  });

  // A notch of the wheel is a step; fingers on a pad need a longer way.
  const notch = 50;
  let way = 0;
  let turnedAt = 0;
  addEventListener("wheel", (event) => {
    if (event.defaultPrevented || !event.ctrlKey) return;
    event.preventDefault();
    const isNew = event.timeStamp - turnedAt > 300 || way * event.deltaY < 0;
    turnedAt = event.timeStamp;
    way = (isNew ? 0 : way) + event.deltaY * (event.deltaMode === 0 ? 1 : notch);
    if (Math.abs(way) < notch) return;
    zoom(event, way < 0 ? 1 : -1);
    way = 0;
  }, { passive: false });
}`;

/** A small page of the browser's own that may change its settings; the settings themselves cannot be opened unseen. */
const settingsAddress = "chrome://password-manager/";
const factors = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];
/** How long that page stays open: who changes the size of text tries several. */
const keepMs = 20_000;
const openLooks = 100;

/** Answers the factor after `now`, wherever that lies. */
const nextFactor = `(now, step) => {
  const factors = ${JSON.stringify(factors)};
  if (step === 0) return 1;
  const next = step > 0 ? factors.find((each) => each > now + 0.01) : factors.findLast((each) => each < now - 0.01);
  return next ?? now;
}`;
const changeSetting = (step: number) => `new Promise((done) => {
  const { getDefaultZoom, setDefaultZoom } = chrome.settingsPrivate;
  getDefaultZoom((now) => setDefaultZoom((${nextFactor})(now, ${step}), done));
})`;
/** Zooms the tab. That shows the browser's bubble, but is better than no zoom. All our pages share address and size. */
const changeTab = (step: number) => `chrome.tabs.query({}).then(async ([{ id }]) => {
  await chrome.tabs.setZoom(id, (${nextFactor})(await chrome.tabs.getZoom(id), ${step}));
})`;

export function createZoom(currentBrowser: () => Promise<Browser>): (step: 1 | -1 | 0) => void {
  let settings: { browser: Browser; page: HiddenPage } | undefined;
  let closing: NodeJS.Timeout | undefined;
  /** Not every browser has this page, and one that it has brought down is not asked again. */
  let hasSettings = true;
  let last = Promise.resolve();

  async function openSettings(browser: Browser): Promise<HiddenPage | undefined> {
    if (settings?.browser === browser) return settings.page;
    hasSettings = false;
    const page = await openHiddenPage(browser.pipe, settingsAddress);
    const expression = "Boolean(chrome.settingsPrivate)";
    for (let look = 0; look < openLooks; look++, await pause(20)) {
      const answer = await page.session.send("Runtime.evaluate", { expression }).catch(() => undefined);
      if (answer?.result.value === true) {
        hasSettings = true;
        settings = { browser, page };
        return page;
      }
    }
    page.close();
    return undefined;
  }

  function closeSettings(): void {
    settings?.page.close();
    settings = undefined;
  }

  async function change(step: 1 | -1 | 0): Promise<void> {
    const browser = await currentBrowser();
    clearTimeout(closing);
    const page = hasSettings ? await openSettings(browser) : undefined;
    if (page) {
      await page.session.send("Runtime.evaluate", { expression: changeSetting(step), awaitPromise: true });
      closing = setTimeout(closeSettings, keepMs).unref();
    } else await (await browser.findOwnExtension())?.ask(changeTab(step));
  }

  return (step) => {
    last = last.then(() => change(step)).catch((error: unknown) => console.warn("[浏览器] 无法缩放:", error));
  };
}
