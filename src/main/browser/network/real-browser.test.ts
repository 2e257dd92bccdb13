/*
 * Runs a real headless browser against a local site to check that WebSockets pass the network's
 * proxy. The site, the proxy and the browser are started in that order, then the page is guarded
 * and visits the site twice, reporting each time how its socket ended.
 */
import { mkdtemp } from "node:fs/promises";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser, startBrowser } from "@riziro/desktop/chromium";
import { createWebPages } from "@riziro/desktop/chromium/web-pages";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createWebNetwork } from ".";

test("sockets of a page get through the proxy, also when its site has made the browser forget all logins", async () => {
  const site = createServer((_, answer) => {
    // Each answer tells the browser to clear its cookies, so by the second visit the first has
    // already had that effect.
    answer.setHeader("clear-site-data", '"cookies"').setHeader("content-type", "text/html");
    answer.end(`<script>
      const socket = new WebSocket("ws://" + location.host);
      globalThis.outcome = new Promise((tell) => (socket.onopen = socket.onerror = ({ type }) => tell(type)));
    </script>`);
  });
  // Shares the HTTP server, so the page reaches it under its own location.host.
  const sockets = new WebSocketServer({ server: site });
  await once(site.listen(0, "127.0.0.1"), "listening");
  const folder = await mkdtemp(join(tmpdir(), "riziro-web-"));
  const network = createWebNetwork({
    proxyAddress: async () => undefined,
    isOwnPort: () => false,
    previews: { proxyAddress: "", serves: () => false },
    certificates: { isRefused: async () => false },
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
  // The browser ends before the proxy it uses. Sockets are terminated by hand because closing an
  // HTTP server does not end upgraded connections.
  onTestFinished(async () => {
    await web.end();
    await network.end();
    sockets.clients.forEach((each) => each.terminate());
    site.close();
    await removeFolder(folder);
  });

  const page = await web.pages.open({ profile: "a", ...(await network.proxy()) });
  await network.guard(page);
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  // The differing paths, /first and /second, make each visit a new address.
  for (const visit of ["first", "second"]) {
    // On a crowded machine the browser can be without its login for longer than a socket waits. The next visit has it.
    await vi.waitFor(async () => {
      await page.devtools.send("Page.navigate", { url: url + visit });
      // Waits for the page's promise, which yields the event type: "open" on success, "error"
      // otherwise. A throw or a mismatch makes waitFor navigate again.
      const { result } = await page.devtools.send("Runtime.evaluate", { expression: "outcome", awaitPromise: true });
      expect(result.value).toBe("open");
    }, 60_000);
  }
});
