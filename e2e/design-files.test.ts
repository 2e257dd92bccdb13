/*
 * Covers two kinds of design files. An HTML page from a project is opened in the file panel and
 * must load a picture from a neighbouring folder while its script is refused the data beside it. A
 * layered PSD dropped into a chat must turn into a PNG before it goes to the model.
 */
import path from "node:path";
import { writePsdBuffer } from "ag-psd";
import { expect } from "vitest";
import { pngOf } from "../tools/sample-files/png";
import { writeFiles } from "../tools/sample-repository";
import { editorOf, lastAsked, messagesOf, replyHasEnded } from "./frame/chat";
import { dropFiles } from "./frame/drag";
import { test } from "./frame/test";
import { until } from "./frame/until";

/**
 * A white picture of 100 by 100 in memory: four bytes for each pixel, 40,000 in all, each at 255.
 */
const layered = () => {
  const data = new Uint8ClampedArray(100 * 100 * 4).fill(255);
  return writePsdBuffer({ width: 100, height: 100, imageData: { width: 100, height: 100, data } });
};

test("a page is shown with the pictures of its project", async ({ startAgent }) => {
  const { page, cwd } = await startAgent({ project: true });
  // The page lies in one folder and its picture in another, so the path has to climb out of the
  // page's folder. The script writes the status of its fetch into the title, where the test can
  // read it.
  writeFiles(cwd, {
    "页面/首页.html": `<img src="../图片/标志.png"><script>fetch("../订单.json").then(({ status }) => (document.title = status))</script>`,
    "图片/标志.png": pngOf([0, 100, 50]),
    "订单.json": "[]",
  });
  await page.keyboard.press("ControlOrMeta+Shift+B");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  const open = (name: string) => panel.getByRole("treeitem", { name, exact: true }).click();
  await page.setViewportSize({ width: 1900, height: 900 });

  await open("页面");
  await open("首页.html");
  const site = await until("the page is there", () => page.frames().find((frame) => frame.url().endsWith(".html")));
  // naturalWidth is 0 until the picture has really loaded, so an img element alone does not
  // suffice.
  await expect.poll(() => site.locator("img").evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(0);
  // Its scripts read no data that lies around it.
  await expect.poll(() => site.title()).toBe("403");
});

test("a layered picture reaches a chat's model as one that it can see", async ({ startChat }) => {
  const { page, provider, riziro } = await startChat();
  writeFiles(riziro.home, { "海报.psd": layered() });
  await dropFiles(editorOf(page), path.join(riziro.home, "海报.psd"));
  // The attachment already bears the new ending, so the conversion is done before the message is
  // sent.
  await page.getByRole("button", { name: "移除 海报.png" }).waitFor();
  await page.keyboard.type("这张海报怎么样？");
  await page.keyboard.press("Enter");
  await messagesOf(page, "assistant").last().waitFor();
  await replyHasEnded(page);
  expect(lastAsked(provider)).toContain('"media_type":"image/png"');
});
