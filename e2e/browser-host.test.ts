import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished } from "vitest";
import { test } from "./frame/test";

test("a session's browser opens pages, and the window can show them", async ({ startAgent }) => {
  const site = createServer((request, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`<title>页面 ${request.url}</title><a href="/two">下一页</a>`);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void site.close());
  const address = () => `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

  const { page, sessionId } = await startAgent();
  const opened = await page.evaluate((id) => window.desktopAPI.openAgentBrowser(id), sessionId);
  const ref = { sessionId, tabId: opened.activeTabId! };
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);

  await page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), { ...ref, url: `${address()}/one` });
  await expect
    .poll(state)
    .toMatchObject({ title: "页面 /one", url: `${address()}/one`, canGoBack: false, loading: false });
  await page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), { ...ref, url: `${address()}/two` });
  await expect.poll(state).toMatchObject({ title: "页面 /two", canGoBack: true });
  await page.evaluate((id) => window.desktopAPI.goBackAgentBrowser(id), sessionId);
  await expect.poll(state).toMatchObject({ title: "页面 /one", canGoBack: false, canGoForward: true });
  const guests = await page.evaluate(() => window.desktopAPI.connectBrowserGuestHost());
  expect(guests).toMatchObject([ref]);
});
