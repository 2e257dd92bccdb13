import type { Browser } from "./browser-process";
import type { PageTarget } from "./page-arrivals";
import type { PageServer } from "./page-server";
import { reachesServer } from "./route-proof";

export interface BrowserStart {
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
