/** One long picture of what a page shows, for the clipboard or a file. */
import { join } from "node:path";
import type { DesktopRuntime, DesktopWindow, PageMessages } from "@riziro/desktop";
import { atomicWriteFile, personalFolders } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import { SCREENSHOT_LIMITS } from "@riziro/shared/limits";
import type { ScreenshotRequest, ScreenshotResult } from "@riziro/shared/messages";
import { buildScreenshotDocument, PADDING } from "./document";
import { stitchPngSegments } from "./stitch-png";

const SETTLE_MS = 5_000;
const SEGMENT_HEIGHT = 4_000;
/** Dots for each pixel, the finest first. */
const SCALES = [2, 1.5, 1];

interface ScreenshotPorts {
  desktop: Pick<DesktopRuntime, "clipboard" | "dialogs" | "hiddenPages" | "schemes">;
  homeDir: string;
}

/**
 * A request is checked, built into a document, drawn on a hidden page and then copied or saved.
 * All of that is one turn in the queue, the save dialog included, so the next picture waits until
 * the person has answered it.
 */
export function createScreenshots({ desktop, homeDir }: ScreenshotPorts) {
  const { clipboard, dialogs, hiddenPages, schemes } = desktop;
  /** A picture takes much memory, so there is one at a time. */
  const queue = createKeyedQueue();

  // Opens a page for this one picture and closes it however the drawing ends. The height is known
  // only once the content is laid out, so the view starts low and the page is asked.
  async function draw(document: string, width: number): Promise<Uint8Array> {
    const view = { width, height: 100 };
    const page = await hiddenPages.open({ content: { document }, view });
    try {
      const height = await page.contentHeight(SETTLE_MS);
      // NaN fails the first comparison, and Infinity, which would keep the loop below running for
      // ever, fails the second.
      if (!(height > 0 && Number.isFinite(height))) throw new Error("截图内容高度无效");
      // Dots grow with the square of the scale: 1,024 by 5,000 pixels take 20,480,000 at 2,
      // 11,520,000 at 1.5 and 5,120,000 at 1. The first scale within the limit is used; if even 1
      // is too much, there is none.
      const scale = SCALES.find((each) => width * height * each ** 2 <= SCREENSHOT_LIMITS.MAX_PIXELS);
      if (!scale) throw new Error("文档过长，当前截图会占用过多内存，请缩短内容后重试");
      // The scale depends on the measured height, so it can be set only now, and it must be set
      // before the first capture.
      await page.setView({ ...view, scale });
      const segments: Uint8Array[] = [];
      // The last segment covers only what is left: a height of 9,000 gives 4,000, 4,000 and 1,000.
      // They are collected from top to bottom.
      for (let y = 0; y < height; y += SEGMENT_HEIGHT) {
        const area = { x: 0, y, width, height: Math.min(SEGMENT_HEIGHT, height - y) };
        segments.push(await page.capture({ format: "png", area }));
      }
      return await stitchPngSegments(segments);
    } finally {
      page.close();
    }
  }

  async function capture(request: ScreenshotRequest, window: DesktopWindow): Promise<ScreenshotResult> {
    const { mode, width } = checked(request);
    const { html, css = "", themeClass = "", isDark = false } = request;
    const assetSources = [schemes.policySourceOf("riziro-file"), schemes.policySourceOf("riziro-skin")];
    // `checked` does not look at the theme or `isDark`, so they are forced into their types here:
    // a value such as 1 does not count as dark.
    const document = buildScreenshotDocument(
      { html, css, themeClass: String(themeClass), isDark: isDark === true },
      assetSources,
    );
    // HTML and CSS have each kept within this limit, but together they may exceed it.
    if (isTooLarge(document)) throw new Error("截图内容和样式过大");
    // The wrapper's padding lies inside the page width, so a wanted width of 960 needs 1,024 to
    // leave 960 for the content.
    const png = await draw(document, width + 2 * PADDING.horizontal);
    if (mode === "clipboard") {
      await clipboard.writeImage(png);
      return { success: true, message: "截图已复制到剪贴板" };
    }
    // The person is asked only once the picture exists, so a failed drawing never opens a dialog.
    const filePath = await dialogs.saveFile({
      window,
      title: "保存截图",
      filters: [{ name: "PNG 图片", extensions: ["png"] }],
      suggestedPath: join((await personalFolders(homeDir)).Desktop, `riziro-${timeForName(new Date())}.png`),
    });
    // Cancelling is an answer and not an error, so nothing is logged.
    if (!filePath) return { success: false, message: "已取消保存" };
    await atomicWriteFile(filePath, png, 0o666);
    return { success: true, message: "截图已保存", filePath };
  }

  return {
    registerHandlers(messages: PageMessages): void {
      messages.handle("screenshot:capture", async ({ window }, request) => {
        // Whatever fails becomes an answer with a message, so the page need not handle a rejected
        // call. An error without text gets a general sentence.
        try {
          return await queue.run("picture", () => capture(request, window));
        } catch (error) {
          console.error("[截图服务]", error);
          return { success: false, message: (error instanceof Error && error.message) || "截图失败" };
        }
      });
    },
  };
}

/**
 * Counts UTF-8 bytes and not characters; most Chinese characters take three.
 */
const isTooLarge = (text: string) => Buffer.byteLength(text) > SCREENSHOT_LIMITS.MAX_HTML_BYTES;

/**
 * Refuses what cannot be drawn, but brings a finite width into range: 960.2 is rounded up to 961
 * and then held between the limits. NaN has to be refused beforehand, since `Math.min` and
 * `Math.max` would pass it on.
 */
function checked({ html, css = "", width = 960, mode }: ScreenshotRequest): { mode: typeof mode; width: number } {
  if (typeof html !== "string" || isTooLarge(html)) throw new Error("截图内容过大");
  if (typeof css !== "string" || isTooLarge(css)) throw new Error("截图样式过大");
  if (!Number.isFinite(width)) throw new Error("截图宽度无效");
  if (mode !== "clipboard" && mode !== "file") throw new Error("截图模式无效");
  const { MIN_WIDTH, MAX_WIDTH } = SCREENSHOT_LIMITS;
  return { mode, width: Math.min(Math.max(Math.ceil(width), MIN_WIDTH), MAX_WIDTH) };
}

/**
 * Local time in a form that sorts by name: 3 February 2031, 04:05:06 gives 20310203-040506. Months
 * count from 0, hence the 1 added.
 */
function timeForName(now: Date): string {
  const [year, ...rest] = [now.getFullYear(), now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes()];
  const [month, day, hours, minutes, seconds] = [...rest, now.getSeconds()].map((part) =>
    String(part).padStart(2, "0"),
  );
  return `${year}${month}${day}-${hours}${minutes}${seconds}`;
}
