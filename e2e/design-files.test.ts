import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { writePsdBuffer } from "ag-psd";
import { expect } from "vitest";
import { pdfWith } from "../tools/sample-files/pdf";
import { pngOf } from "../tools/sample-files/png";
import { writeFiles } from "../tools/sample-repository";
import { composerOf, lastAsked, messagesOf, replyHasEnded } from "./frame/chat";
import { dropFiles } from "./frame/drag";
import { test } from "./frame/test";
import { until } from "./frame/until";

const fonts = path.join(path.dirname(createRequire(import.meta.url).resolve("katex")), "fonts");
const layered = () => {
  const data = new Uint8ClampedArray(100 * 100 * 4).fill(255);
  return writePsdBuffer({ width: 100, height: 100, imageData: { width: 100, height: 100, data } });
};
/** A tenth of a second without a sound. */
function silence(): Buffer {
  const sound = Buffer.alloc(44 + 800, 128);
  sound.write(
    "RIFF\x44\x03\0\0WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data\x20\x03\0\0",
    "latin1",
  );
  return sound;
}

test("a page is shown with the pictures of its project, and so is what designers work with", async ({ startAgent }) => {
  const { page, cwd } = await startAgent({ project: true });
  writeFiles(cwd, {
    "页面/首页.html": `<img src="../图片/标志.png"><script>fetch("../订单.json").then(({ status }) => (document.title = status))</script>`,
    "图片/标志.png": pngOf([0, 100, 50]),
    "订单.json": "[]",
    "海报.psd": layered(),
    "刀版.ai": pdfWith("刀版"),
    "字体.woff2": readFileSync(path.join(fonts, "KaTeX_Main-Regular.woff2")),
    "声音.wav": silence(),
  });
  await page.keyboard.press("ControlOrMeta+Shift+B");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  const open = (name: string) => panel.getByRole("treeitem", { name, exact: true }).click();
  await page.setViewportSize({ width: 1900, height: 900 });

  await open("页面");
  await open("首页.html");
  const site = await until("the page is there", () => page.frames().find((frame) => frame.url().endsWith(".html")));
  await expect.poll(() => site.locator("img").evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(0);
  // Its scripts read no data that lies around it.
  await expect.poll(() => site.title()).toBe("403");

  await open("海报.psd");
  await expect.poll(() => page.locator("main img[src^=blob], main img[src^=data]").count()).toBeGreaterThan(0);
  await open("刀版.ai");
  await page.getByRole("textbox", { name: "页码" }).waitFor();
  await open("字体.woff2");
  await page.frameLocator("iframe[aria-label=字体]").getByText("永字八法").waitFor();
  await open("声音.wav");
  await expect.poll(() => page.locator("video").evaluate((video: HTMLVideoElement) => video.duration)).toBeCloseTo(0.1);
});

test("a layered picture reaches a chat's model as one that it can see", async ({ startChat }) => {
  const { page, provider, riziro } = await startChat();
  writeFiles(riziro.home, { "海报.psd": layered() });
  await dropFiles(composerOf(page), path.join(riziro.home, "海报.psd"));
  await page.getByRole("button", { name: "移除 海报.png" }).waitFor();
  await page.keyboard.type("这张海报怎么样？");
  await page.keyboard.press("Enter");
  await messagesOf(page, "assistant").last().waitFor();
  await replyHasEnded(page);
  expect(lastAsked(provider)).toContain('"media_type":"image/png"');
});
