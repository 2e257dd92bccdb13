/*
 * Checks how the built-in browser treats local files and documents, whether the agent or the
 * person opens them. The first test goes from previews and refused paths through quoting a
 * selection to a login that has to outlive a restart of the app. The second takes a PDF and a long
 * text file and checks that extraction and search cover the whole of them. Agent calls are queued
 * before the question is asked, and what they returned is read from the last request to the
 * provider.
 */
import { expect, onTestFinished } from "vitest";
import { pdfWith } from "../tools/sample-files/pdf";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { askAgent, reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { test } from "./frame/test";

test("agent and person open files in the browser; a page that cannot be reached says why; a login outlasts a restart", async ({
  startAgent,
  startRiziro,
}) => {
  const { url: site, close } = await startLoopbackServer(({ url, headers }, response) => {
    // Max-Age makes the cookie a lasting one. A plain session cookie may end with the browser, and
    // the restart below would then prove nothing.
    if (url === "/login") response.setHeader("set-cookie", "login=yes; HttpOnly; Max-Age=10000");
    response.setHeader("content-type", "text/html; charset=utf-8");
    // The title tells whether this request carried a cookie. /login itself still says 未登录 on the
    // first visit, because the cookie only comes with its answer.
    response.end(`<title>${headers.cookie ? "已登录" : "未登录"}</title>`);
  });
  onTestFinished(close);
  // The heading of the HTML file is put together by its script, so the name 脚本写的 can be observed
  // only if that script has run.
  const { page, provider, riziro, sessionId } = await startAgent({
    permissionMode: "bypassPermissions",
    settings: { browserRiskAcknowledged: true },
    files: {
      "报告.html": "<script>document.write('<h1>' + '脚本' + '写的</h1>')</script>",
      "笔记.md": "# 笔记\n\n<script>坏</script>",
    },
  });
  const heard = () => JSON.stringify(provider.requests.at(-1)!.body);
  for (const [filePath, heading] of [
    ["报告.html", "脚本写的"],
    ["笔记.md", "笔记"],
  ] as const) {
    provider.play(
      reply({ call: "BrowserPreviewOpen", with: { filePath } }),
      reply({ call: "BrowserObserve", with: {} }),
      reply({ say: `见 \`${filePath}\`` }),
    );
    await askAgent(page, `看${filePath}`);
    // The observation is JSON text within a JSON body, so its quotes arrive escaped; String.raw
    // keeps the backslashes as written.
    expect(heard()).toContain(String.raw`\"role\":\"heading\",\"name\":\"${heading}\"`);
  }

  for (const [filePath, refusal] of [
    ["没有.md", "本地预览文件不存在或不是文件: 没有.md"],
    ["/etc/hostname", "本地预览路径不在当前 Agent 已授权的项目或附加目录内。"],
  ] as const) {
    const open = page.evaluate((request) => window.desktopAPI.openFileInBrowser(request), { sessionId, filePath });
    // With ON_CORE set both paths are expected to fail with the same message; otherwise each has
    // its own reason.
    await expect(open).rejects.toThrow(process.env.ON_CORE ? "这个文件在 Core 上读不到" : refusal);
  }

  await messagesOf(page, "assistant").first().getByText("报告.html").click({ button: "right" });
  await page.getByRole("menuitem", { name: "在内置浏览器中打开" }).click();
  // Limited to what is visible, so that the field of a tab in the background is not read instead.
  const address = page.getByLabel("网址", { exact: true }).filter({ visible: true });
  await expect.poll(() => address.inputValue()).toBe("报告.html");

  // What is selected in a file waits in the composer for a question about it.
  await messagesOf(page, "assistant").getByText("笔记.md").click({ button: "right" });
  await page.getByRole("menuitem", { name: "在内置浏览器中打开" }).click();
  await expect.poll(() => address.inputValue()).toBe("笔记.md");
  const view = page.locator("[data-page-entrance] canvas").filter({ visible: true });
  const quotes = page.getByRole("group", { name: "笔记.md，悬停" });
  // A double click that comes before the page is ready selects nothing, so it is repeated. Each
  // try waits 3 seconds for the quote, and running out of time yields an ordinary value, which
  // sends the poll round again.
  await expect
    .poll(async () => {
      await view.click({ clickCount: 2, position: { x: 45, y: 75 } });
      return quotes.waitFor({ timeout: 3000 }).then(
        () => "笔记",
        () => "nothing yet",
      );
    })
    .toBe("笔记");
  // A click away from the text drops the selection, and the quote has to go with it.
  await expect
    .poll(async () => {
      await view.click({ position: { x: 200, y: 300 } });
      return quotes.count();
    })
    .toBe(0);

  const open = async (url: string) => {
    await address.fill(url);
    await address.press("Enter");
  };
  // Relies on nothing listening at this port.
  await open("http://127.0.0.1:1025/");
  await page.getByRole("alert").getByText("拒绝连接").waitFor();
  await open(`${site}/login`);
  await page.getByRole("button", { name: "未登录", exact: true }).waitFor();
  const visited = async () => (await page.evaluate(() => window.desktopAPI.getBrowserStartPage())).recentHistory;
  // An array given to toMatchObject must also agree in length, so the refused address may not show
  // up as a visit.
  await expect.poll(visited).toMatchObject([{ title: "未登录" }]);

  await riziro.stop();
  // The same home is handed over, so the second run starts from what the first one stored.
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  // Refused until the window shows the session.
  const openSite = () =>
    again.evaluate(
      ([id, url]) => window.desktopAPI.createAgentBrowserTab({ sessionId: id, url }).then(Boolean, () => false),
      [sessionId, `${site}/`] as const,
    );
  // A refusal comes back as false and is tried again. This address sets no cookie, so 已登录 below
  // can only come from the login made before the restart.
  await expect.poll(openSite).toBe(true);
  const title = () => again.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  await expect.poll(title).toMatchObject({ title: "已登录" });
});

test("documents in a tab are read to their end, though only a part of them is drawn, and searched so", async ({
  startAgent,
}) => {
  // The number in the last line, 3000, shows whether the end was reached. The brackets are
  // full-width ones, which matters for the search below.
  const lines = Array.from({ length: 3000 }, (_, line) => `第${line + 1}行 货款（含税）`);
  const { page, provider, sessionId } = await startAgent({
    permissionMode: "bypassPermissions",
    settings: { browserRiskAcknowledged: true },
    files: { "清单.txt": lines.join("\n") },
  });
  const site = await startLoopbackServer((_, response) =>
    response.setHeader("content-type", "application/pdf").end(pdfWith("季度报告")),
  );
  onTestFinished(site.close);
  provider.play(
    reply({ call: "BrowserNewTab", with: { url: `${site.url}/report` } }),
    reply({ call: "BrowserExtract", with: {} }),
    reply({ call: "BrowserPreviewOpen", with: { filePath: "清单.txt" } }),
    reply({ call: "BrowserExtract", with: {} }),
    reply({ say: "看完了" }),
  );
  await askAgent(page, "看清单");
  // The order counts: the PDF's text comes first, then the last line of the list. [^]* matches
  // across anything between them.
  expect(JSON.stringify(provider.requests.at(-1)!.body)).toMatch(/季度报告[^]*第3000行/);

  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  // The text file was opened last, so it is the active tab that the search runs in.
  const tab = { sessionId, tabId: (await state())!.activeTabId! };
  const find = async (request: { query: string; next?: boolean; forward?: boolean }) => {
    await page.evaluate((asked) => window.desktopAPI.findBrowserPage(asked), { ...tab, ...request });
    return (await state())!.find;
  };
  // The query has half-width brackets and the file full-width ones, yet each of the 3000 lines has
  // to match once.
  expect(await find({ query: "(含税)" })).toMatchObject({ matches: 3000, activeMatchOrdinal: 1, searching: false });
  // One step back from match 1 goes round to the last, 3000.
  expect(await find({ query: "(含税)", next: true, forward: false })).toMatchObject({ activeMatchOrdinal: 3000 });
});
