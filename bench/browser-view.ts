/** A page of the web in the application's own browser against the same page in a window of the machine's browser. */
import { chromium, type Page } from "playwright-core";
import { startAgent } from "../e2e/frame/agent";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { framesDuring } from "./frames";
import { installedBrowser } from "./installed-browser";
import { once, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

/**
 * Both windows get this size, so that they have the same number of pixels to draw.
 */
const size = { width: 1280, height: 800 };
const clicks = 15;
const turns = 60;

/**
 * Clicks and scrolling are recorded in one go, and both measurements read from it.
 */
const recorded = once(record);

export const browserViewMeasurements: Measurement[] = [
  {
    title: "浏览器里从点击到变化的画面",
    bare: "系统浏览器里的同一网页",
    aim: { atMostMs: 50 },
    run: async () => (await recorded()).clicks,
  },
  {
    title: "浏览器里滚动时每幅画面",
    bare: "系统浏览器里的同一网页",
    aim: { atMostTimesBare: 1.2 },
    run: async () => (await recorded()).frames,
  },
];

const lines = Array.from({ length: 500 }, (_, index) => `<p>第 ${index} 行：浏览器里的文字 and some more words</p>`);
/**
 * A press switches the colour of the whole background, so each click is sure to change the
 * picture. The 500 lines make the page long enough to scroll.
 */
const document = `<!doctype html><meta charset="utf-8"><title>滚动</title>
  <body style="background:#0a6" onmousedown="this.style.background = this.style.background === 'blue' ? '#0a6' : 'blue'">
  ${lines.join("")}`;

async function record(): Promise<Record<"clicks" | "frames", Times>> {
  const site = await startLoopbackServer((_, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8").end(document);
  });
  const address = `${site.url}/`;
  try {
    const settings = { browserRiskAcknowledged: true };
    // This side is finished before the other browser is launched, so the two do not compete for
    // the machine.
    const ours = await workWith(await startAgent({ settings }), async ({ page }) => {
      await page.setViewportSize(size);
      // Has to happen before the browser view opens, or its first pictures would be drawn
      // unnoticed.
      await notePictures(page);
      await page.getByRole("button", { name: "浏览器", exact: true }).click();
      await page.getByRole("textbox", { name: "搜索或输入网址" }).fill(address);
      await page.keyboard.press("Enter");
      const shown = page.locator("[data-page-entrance] canvas");
      await shown.waitFor();
      // The canvas may be there before anything is drawn on it, so a first picture is waited for,
      // and then a second for the page to settle.
      await page.waitForFunction(() => window.pictures.length > 0);
      await page.waitForTimeout(1_000);
      // The mouse works in coordinates of the application's window, so the place is reckoned from
      // where the canvas lies in it.
      const { x, y, width } = (await shown.boundingBox())!;
      const place = { x: x + width - 40, y: y + 100 };

      const times: number[] = [];
      for (let round = 0; round < clicks; round++) {
        // The promise is wrapped in an object because evaluateHandle would wait for a bare one,
        // and the click that fulfils it comes afterwards.
        const changed = await page.evaluateHandle(() => ({ time: window.nextPicture() }));
        await page.mouse.click(place.x, place.y);
        times.push(await changed.evaluate(({ time }) => time));
        // Gives pictures that still belong to this click time to arrive before the next one is
        // timed.
        await page.waitForTimeout(200);
      }
      const before = await page.evaluate(() => window.pictures.length);
      await scroll(page, place);
      const pictures = await page.evaluate((first) => window.pictures.slice(first), before);
      // Turns moments into gaps: pictures at 100, 116 and 133 give 16 and 17. Pictures drawn
      // before scrolling were cut off above.
      return { clicks: times, frames: pictures.slice(1).map((time, index) => time - pictures[index]!) };
    });

    // A visible window, as the comparison is with a browser that really draws to the screen.
    const browser = await chromium.launch({ executablePath: installedBrowser(), headless: false });
    const page = await browser.newPage({ viewport: size });
    await page.goto(address);
    const times: number[] = [];
    for (let round = 0; round < clicks; round++) {
      const changed = await page.evaluateHandle(() => ({
        time: new Promise<number>((resolve) => {
          // A timeout set within a frame callback runs once that frame has been dealt with, so the
          // time reaches from the press to just after the changed picture.
          const pressed = ({ timeStamp }: Event) =>
            requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
          addEventListener("mousedown", pressed, { once: true });
        }),
      }));
      // A fixed place will do here, since the page fills the window from its corner.
      await page.mouse.click(1000, 100);
      times.push(await changed.evaluate(({ time }) => time));
    }
    const frames = await framesDuring(page, () => scroll(page, { x: 1000, y: 100 }));
    await browser.close();
    return { clicks: { ours: ours.clicks, bare: times }, frames: { ours: ours.frames, bare: frames } };
  } finally {
    await site.close();
  }
}

/**
 * Sixty turns of 100 pixels make 6000 in all, sent about one frame apart, so the page keeps moving
 * for a second or more.
 */
async function scroll(page: Page, place: { x: number; y: number }): Promise<void> {
  await page.mouse.move(place.x, place.y);
  for (let turn = 0; turn < turns; turn++) {
    await page.mouse.wheel(0, 100);
    await page.waitForTimeout(16);
  }
}

declare global {
  interface Window {
    /** When each picture of a page of the web was drawn. */
    pictures: number[];
    /** From the next press to the first picture after it. */
    nextPicture(): Promise<number>;
  }
}

/**
 * Wraps the browser's own drawing method to learn when a picture reaches a canvas. This lives in
 * the page's window, so loading the page anew would undo it.
 */
async function notePictures(page: Page): Promise<void> {
  await page.evaluate(() => {
    window.pictures = [];
    // Does nothing until a press has been noted, so pictures of scrolling or loading are just
    // added to the list.
    let drawn = () => {};
    const prototype = ImageBitmapRenderingContext.prototype;
    const draw = prototype.transferFromImageBitmap;
    // Written with function and not as an arrow, because the context being drawn to arrives as
    // this.
    prototype.transferFromImageBitmap = function (picture) {
      // Draws first, so that the noted moment comes after the picture has been handed over.
      draw.call(this, picture);
      window.pictures.push(performance.now());
      drawn();
    };
    window.nextPicture = () =>
      new Promise((resolve) => {
        // Waiting for a picture begins at the press and not at the call, so one drawn in between
        // is not taken for the answer. The first picture after the press clears the callback, and
        // later ones leave the result alone.
        const pressed = ({ timeStamp }: Event) => {
          drawn = () => {
            drawn = () => {};
            resolve(performance.now() - timeStamp);
          };
        };
        // Listening in the capture phase on the window comes before the handlers of the elements,
        // so the press is noted before anything can react to it.
        addEventListener("mousedown", pressed, { once: true, capture: true });
      });
  });
}
