import { setTimeout as delay } from "node:timers/promises";
import type { Browser } from "./browser-process";
import type { PageTarget } from "./page-arrivals";
import { startAddress, type PageServer } from "../page-server";

interface BrowserStart {
  /** With `isDirect` our names lead to the server without a proxy. */
  start(isDirect: boolean): Promise<Browser>;
  /** An empty page, for the proof. */
  openPage(browser: Browser): Promise<PageTarget>;
}

/** Starts a browser for our pages. It gets no secret before its way to the server is proven. */
export async function startProvenBrowser(
  server: Pick<PageServer, "acceptDirectRequests" | "proxyAddress" | "cookies">,
  { start, openPage }: BrowserStart,
): Promise<Browser> {
  for (const isDirect of [false, true]) {
    if (isDirect) server.acceptDirectRequests();
    const browser = await start(isDirect);
    try {
      if (await reachesServer(await openPage(browser), server.proxyAddress)) {
        const cookies = server.cookies.map((cookie) => ({ ...cookie, httpOnly: true, sameSite: "Strict" as const }));
        await browser.pipe.send("Storage.setCookies", { cookies });
        return browser;
      }
    } catch (error) {
      await browser.end();
      throw error;
    }
    await browser.end();
  }
  throw new Error(
    "浏览器的管理策略不让它连接本机的 Riziro（代理设置或网址限制）。请让管理员放行 *.localhost，或用环境变量 RIZIRO_BROWSER 指定另一个浏览器。",
  );
}

const LIMIT_MS = 15_000;

/**
 * Whether the browser's way to our pages ends at our server. An administrator's policy overrides the proxy that we
 * name, and then cookie and ticket would go to whoever listens on port 80. The browser itself says where it has
 * connected, so nobody in between can pass for us. It asks for the empty page that the window begins with: one that
 * has got no document yet would be white.
 */
async function reachesServer(page: PageTarget, serverAddress: string): Promise<boolean> {
  const { pipe } = page.browser;
  const session = pipe.session(page.sessionId);
  let isOurServer = false;
  const release = pipe.onEvent(({ name, payload, sessionId }) => {
    if (sessionId !== page.sessionId || name !== "Network.responseReceived") return;
    const { url, remoteIPAddress, remotePort } = payload.response;
    if (url === startAddress) isOurServer = `${remoteIPAddress}:${remotePort}` === serverAddress;
  });
  session.tell("Network.enable", {});
  const navigated = session.send("Page.navigate", { url: startAddress }); // answered after the server has, if it does
  session.tell("Runtime.runIfWaitingForDebugger"); // nothing of ours is in it yet
  try {
    await Promise.race([navigated, delay(LIMIT_MS, undefined, { ref: false })]);
    return isOurServer;
  } finally {
    release();
    session.tell("Network.disable");
  }
}
