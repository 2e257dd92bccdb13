import type { IncomingMessage } from "node:http";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { isRead } from "./frame/agent";
import { test } from "./frame/test";

/** A page with one thing over all of it, so that a click anywhere meets that. */
const covered = (title: string, thing: string) =>
  `<!doctype html><meta charset=utf-8><title>${title}</title><style>
     body { margin: 0; background: #0a6 }
     body > * { position: fixed; inset: 0; opacity: 0 }
   </style>${thing}`;

const pages: Readonly<Record<string, string>> = {
  "/": covered("花店", "<a href=/order>订购\n鲜花</a>"),
  "/order": covered("订购", `<button onclick="document.title = confirm('买三枝吗？') ? '买了' : '没买'">买</button>`),
};

/** Only customers order, and the shop leaves it to the browser to ask who they are. */
const isWelcome = ({ url, headers }: IncomingMessage) =>
  url !== "/order" || headers.authorization === `Basic ${Buffer.from("wang:jasmin").toString("base64")}`;

async function startShop(): Promise<string> {
  const { host, close } = await startLoopbackServer((request, response) => {
    if (!isWelcome(request)) return response.writeHead(401, { "www-authenticate": "Basic" }).end();
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(pages[request.url!] ?? "");
  });
  onTestFinished(close);
  return host;
}

/** Whether the middle of the page is drawn as the shop wants it. */
const isGreen = (page: Page) =>
  page.evaluate(() => {
    const shown = document.querySelector<HTMLCanvasElement>("[data-page-entrance] canvas");
    const copy = new OffscreenCanvas(1, 1).getContext("2d")!;
    if (!shown?.width) return false;
    copy.drawImage(shown, shown.width / 2, shown.height / 2, 1, 1, 0, 0, 1, 1);
    const [red = 0, green = 0] = copy.getImageData(0, 0, 1, 1).data;
    return green > red + 100;
  });

test("a person opens a shop beside the session, orders there, and finds it again", async ({ startAgent }) => {
  const shop = await startShop();
  const { page } = await startAgent();
  const strip = page.getByRole("toolbar", { name: "右侧工作区" });
  const tab = (name: string) => strip.getByRole("button", { name, exact: true });
  const address = page.getByRole("combobox", { name: "网址" });
  const shown = page.locator("[data-page-entrance] canvas");

  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  await page.getByRole("button", { name: "知道了，开始使用" }).click();
  await page.getByRole("textbox", { name: "搜索或输入网址" }).fill(`${shop}/`);
  await page.keyboard.press("Enter");
  await tab("花店").waitFor();
  await expect.poll(() => isGreen(page)).toBe(true);

  await shown.click();
  const login = page.getByRole("alertdialog", { name: "登录网站" });
  // What is typed before anybody can have read the question was meant for the page.
  await login.locator("input:focus").waitFor();
  await login.getByLabel("用户名").fill("wang");
  await login.getByRole("textbox", { name: "密码" }).fill("jasmin");
  await page.keyboard.press("Enter");
  await expect.poll(() => address.inputValue()).toBe(`http://${shop}/order`);
  await tab("订购").waitFor();
  // After a login that took a while, a press is for what has been seen of the new page.
  await isRead(page);
  await shown.click();
  const question = page.getByRole("alertdialog", { name: "网页请求确认" });
  await question.getByText("买三枝吗？").waitFor();
  await question.getByRole("button", { name: "确定" }).click();
  await tab("买了").waitFor();

  await page.getByRole("button", { name: "后退" }).click();
  await tab("花店").waitFor();
  // Its source has a line break between the words.
  await page.keyboard.press("ControlOrMeta+f");
  await page.keyboard.type("订购 鲜花");
  await page.getByText("1/1").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "收藏此页" }).click();
  await page.getByRole("button", { name: "取消收藏" }).waitFor();
  // The window itself loads anew, and the page goes on.
  await page.reload();
  await expect.poll(() => isGreen(page)).toBe(true);

  await page.keyboard.press("Control+t");
  await page.getByRole("button", { name: "打开书签 花店" }).click();
  await expect.poll(() => tab("花店").count()).toBe(2);
  await page.keyboard.press("Control+w");
  await expect.poll(() => tab("花店").count()).toBe(1);
});
