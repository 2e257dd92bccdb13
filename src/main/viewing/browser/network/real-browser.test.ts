import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser, startBrowser } from "@riziro/desktop/chromium";
import { createWebPages } from "@riziro/desktop/chromium/web-pages";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createWebNetwork } from ".";

test("sockets of a page get through the proxy, also when its site has made the browser forget all logins", async () => {
  const site = await startLoopbackServer(({ url }, answer) => {
    // Another one that clears ends all connections that are just being made, with or without a proxy.
    if (url === "/favicon.ico") return void answer.end();
    answer.setHeader("clear-site-data", '"cookies"').setHeader("content-type", "text/html");
    answer.end(`<script>
      const socket = new WebSocket("ws://" + location.host);
      globalThis.outcome = new Promise((tell) => (socket.onopen = socket.onerror = ({ type }) => tell(type)));
    </script>`);
  });
  new WebSocketServer({ server: site.server });
  const folder = await mkdtemp(join(tmpdir(), "riziro-web-"));
  const network = createWebNetwork({
    proxyAddress: async () => undefined,
    isOwnPort: () => false,
    isOnlinePreview: () => false,
    previews: { proxyAddress: "", serves: () => false },
    certificates: { isRefused: async () => false },
    logInAgain: () => web.pages.logInAgain(),
  });
  const web = createWebPages({
    folder,
    idleMs: 60_000,
    admitView: () => ({ ticket: "", end: () => {} }),
    chooseFiles: async () => [],
    look: { isDark: () => false, onChanged: () => () => {} },
    async start(profileDirectory, proxyAddress) {
      const settings = { profileDirectory, proxyAddress, isHeadless: true, density: 1 };
      return { browser: await startBrowser(findBrowser().path!, settings), density: 1 };
    },
  });
  onTestFinished(async () => {
    await web.end();
    await network.end();
    await site.close();
    await removeFolder(folder);
  });

  const page = await web.pages.open({ profile: "a", ...(await network.proxy()) });
  await network.guard(page);
  const url = `${site.url}/`;
  for (const visit of ["first", "second", "third", "fourth"]) {
    await page.devtools.send("Page.navigate", { url: url + visit });
    const expression = `(async () => {
      while (!globalThis.outcome) await new Promise((pass) => setTimeout(pass, 10));
      return outcome;
    })()`;
    const { result } = await page.devtools.send("Runtime.evaluate", { expression, awaitPromise: true });
    expect(result.value).toBe("open");
  }
});
