/*
 * Checks that a link clicked in the built-in browser is saved where the person chooses, with the
 * page's login sent along. The loopback server's pages consist of one link that fills the view,
 * and its fallback answer is an attachment that repeats the cookie it was sent. The content of the
 * saved file therefore proves the download and the login together. The rounds share one cookie,
 * set by /page, so /blank has to come after it.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { createPicker } from "./frame/picker";
import { test } from "./frame/test";

/** A page whose whole face is one link. */
const pageWith = (link: string) => `<title>${link}</title>
  <a id="link" style="position:fixed;inset:0;background:#eee" ${link}>下载</a>
  <script>document.getElementById("link").addEventListener("click", () => (document.title = "点过"))</script>`;

test("a person saves what a page gives", async ({ startAgent }) => {
  const { host, close } = await startLoopbackServer(({ url = "", headers }, response) => {
    if (url === "/page") {
      response.setHeader("set-cookie", "login=yes; HttpOnly");
      response.setHeader("content-type", "text/html; charset=utf-8");
      return response.end(pageWith(`href="/moved"`));
    }
    if (url === "/blank") {
      response.setHeader("content-type", "text/html; charset=utf-8");
      return response.end(pageWith(`href="/file" target="_blank"`));
    }
    // Puts a redirect between the link on /page and the file, which the download has to follow.
    if (url === "/moved") return response.writeHead(302, { location: "/file" }).end();
    response.setHeader("content-disposition", "attachment; filename=a.txt");
    // Without a cookie this would read "login: undefined", and the comparison in the loop would
    // never succeed.
    response.end(`login: ${headers.cookie}`);
  });
  onTestFinished(close);
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, riziro, sessionId } = await startAgent({
    environment: picker.environment,
    settings: { browserRiskAcknowledged: true },
  });
  const folder = mkdtempSync(path.join(path.dirname(riziro.root), "saved-"));

  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  const addressField = page.getByLabel("网址", { exact: true });
  // The page's title is the markup of its link, so part of that is enough to find the region. A
  // canvas is 300 pixels wide until it is given a size, hence the limit that the loop waits to see
  // passed.
  const view = page.getByRole("region", { name: "href=" }).locator("canvas");
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  for (const [address, name, button] of [
    ["/page", "one.txt", "left"],
    ["/blank", "two.txt", "left"],
    ["/page", "three.txt", "middle"],
  ] as const) {
    await addressField.fill(`${host}${address}`);
    await page.keyboard.press("Enter");
    // A left click changes the title to 点过, so a title with "href" in it cannot be left over from
    // the round before.
    await expect.poll(state).toMatchObject({ title: expect.stringContaining("href") as string, loading: false });
    // The path is handed to the picker before the click that will ask for it.
    picker.answerNext(path.join(folder, name));
    // Until it is drawn nothing that is done there reaches the page.
    await expect.poll(() => view.evaluate((canvas: HTMLCanvasElement) => canvas.width)).toBeGreaterThan(300);
    await view.click({ button, position: { x: 60, y: 60 } });
    // Reading throws as long as the file does not exist; the poll takes that as a reason to try
    // again.
    await expect.poll(() => readFileSync(path.join(folder, name), "utf8")).toBe("login: login=yes");
    await page
      .getByRole("status")
      .filter({ hasText: `已保存到：${path.join(folder, name)}` })
      .waitFor();
    // The tab that a link has opened for it goes again.
    await expect.poll(() => addressField.count()).toBe(1);
  }
  // Neither the link with target="_blank" nor the middle click may leave a tab behind.
  await expect.poll(async () => (await state())?.tabs).toHaveLength(1);
});
