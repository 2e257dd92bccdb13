import type { LivePage } from "../page/live-page";
import { COMMAND_LIMIT_MS } from "../page/live-page";

/** More is no use to a model, and costs it what it could read instead. */
const LONGEST_SIDE = 1600;
const MOST_BASE64 = 1_500_000;
const qualities = [82, 65, 45];

/** What is in view, as a picture for a model. */
export async function takeScreenshot(page: LivePage, signal: AbortSignal) {
  const { send } = page.commands({ signal, ms: COMMAND_LIMIT_MS + 3000 });
  const { cssVisualViewport } = await send("Page.getLayoutMetrics");
  const { clientWidth: width, clientHeight: height, pageX: x, pageY: y } = cssVisualViewport;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const clip = { x, y, width, height, scale };
  let data = "";
  for (const quality of qualities) {
    ({ data } = await send("Page.captureScreenshot", { format: "jpeg", quality, clip }));
    if (data.length <= MOST_BASE64) break;
  }
  if (!data) throw new Error("截图为空：图像编码失败。请改用 BrowserObserve 获取页面信息。");
  if (data.length > MOST_BASE64) throw new Error("截图过大，请缩小页面或改用 BrowserObserve。");
  return { mimeType: "image/jpeg", base64: data };
}
