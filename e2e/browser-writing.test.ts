/*
 * Writes Chinese into a web page shown beside a session, then cuts and pastes it. The page copies
 * its text into its title, so the name of the tab tells after each step what the page has
 * received.
 */
import { onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { test } from "./frame/test";
import { until } from "./frame/until";

/** What is written there becomes the page's title, and so the name of its tab. */
const document = `<!doctype html><meta charset=utf-8><title>便签</title>
  <textarea style="position:fixed;inset:0" oninput="document.title = this.value"></textarea>`;

test("a person writes Chinese in a page, cuts it and pastes it", async ({ startAgent }) => {
  const { url, close } = await startLoopbackServer((_, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8").end(document);
  });
  onTestFinished(close);
  const { page } = await startAgent({ settings: { browserRiskAcknowledged: true } });
  // The name must match exactly, or a tab with more text than expected would pass, too.
  const written = (text: string) =>
    page.getByRole("toolbar", { name: "右侧工作区" }).getByRole("button", { name: text, exact: true }).waitFor();
  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  const address = page.getByRole("textbox", { name: "搜索或输入网址" });
  await address.fill(`${url}/`);
  await page.keyboard.press("Enter");
  await written("便签");
  await page.locator("[data-page-entrance] canvas").click();
  // Composition goes to whatever has the focus, so it must not start before the click has moved
  // the focus.
  await page.locator("[data-page-entrance] textarea:focus").waitFor();

  // As an input method of the system does it: words are shown before they are decided, and it replaces single signs.
  const keys = await page.context().newCDPSession(page);
  await keys.send("Input.imeSetComposition", { text: "ni hao", selectionStart: 6, selectionEnd: 6 });
  await written("ni hao");
  // Decided text replaces the shown one: the result is 你好, not ni hao你好.
  await keys.send("Input.insertText", { text: "你好" });
  await written("你好");
  // This key press carries no text, so the sign comes from the insertion alone and stands there
  // once.
  await keys.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: ",", code: "Comma" });
  await keys.send("Input.insertText", { text: "，" });
  await page.keyboard.type("Li");
  await written("你好，Li");

  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+x");
  await page.keyboard.type("A");
  await written("A");
  // The cut text lands behind the new A.
  await page.keyboard.press("Control+v");
  await written("A你好，Li");

  await until("the Tab key leads out of the page", async () => {
    await page.keyboard.press("Tab");
    return (await page.locator("[data-page-entrance]").locator(":focus").count()) === 0;
  });
});
