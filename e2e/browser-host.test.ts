/*
 * Checks a session's browser through window.desktopAPI alone, without a click in the window. The
 * server puts the requested path into the title, so the title tells which page has loaded. One tab
 * goes to /one, on to /two and back, and its history flags are polled after each step. At the end
 * the window connects as host for the pages and has to be told of this tab.
 */
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { test } from "./frame/test";

test("a session's browser opens pages, and the window can show them", async ({ startAgent }) => {
  const { url: site, close } = await startLoopbackServer((request, response) => {
    response.setHeader("content-type", "text/html; charset=utf-8");
    response.end(`<title>页面 ${request.url}</title><a href="/two">下一页</a>`);
  });
  onTestFinished(close);

  const { page, sessionId } = await startAgent();
  const opened = await page.evaluate((id) => window.desktopAPI.openAgentBrowser(id), sessionId);
  const ref = { sessionId, tabId: opened.activeTabId! };
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);

  await page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), { ...ref, url: `${site}/one` });
  // The tab was there before /one was loaded, but that earlier state must not count as a page to
  // go back to.
  await expect.poll(state).toMatchObject({ title: "页面 /one", url: `${site}/one`, canGoBack: false, loading: false });
  await page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), { ...ref, url: `${site}/two` });
  await expect.poll(state).toMatchObject({ title: "页面 /two", canGoBack: true });
  await page.evaluate((id) => window.desktopAPI.goBackAgentBrowser(id), sessionId);
  await expect.poll(state).toMatchObject({ title: "页面 /one", canGoBack: false, canGoForward: true });
  const guests = await page.evaluate(() => window.desktopAPI.connectBrowserGuestHost());
  // The list has to hold exactly one entry; that entry may have more fields than the two ids.
  expect(guests).toMatchObject([ref]);
});
