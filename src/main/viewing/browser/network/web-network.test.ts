/*
 * Tests how the network from `createWebNetwork` decides which requests may leave a page, which way
 * they take, and what reason it keeps for a refusal. Tests call `browse`, which guards one page of
 * an in-memory desktop and returns helpers that play the browser. `load` can first tell the page's
 * guard about a request and then sends it over real HTTP through the network's own proxy; `leave`
 * only reports a navigation and reads the verdict. A loopback server, new for each test, answers
 * with the host and path that it received, so the text shows what arrived. Whatever has to be
 * closed goes into one shared list.
 */
import { connect } from "node:net";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { ProxyAgent, request } from "undici";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startLoopbackProxy } from "../../../../../tools/loopback-proxy";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { createWebNetwork, type WebNetworkPorts } from ".";

const ends: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list before anything is awaited, so the next test starts with none of
  // these steps. The reversed order closes the newest first: dispatcher, then network, then a
  // proxy started before them, and the loopback server last.
  for (const end of ends.splice(0).reverse()) await end();
});

let port: number;
beforeEach(async () => {
  const { url, close } = await startLoopbackServer((asked, answer) => answer.end(`${asked.headers.host}${asked.url}`));
  port = Number(new URL(url).port);
  ends.push(close);
});

/** A browser with one page, which has been led to an address. */
async function browse(topAddress: string, ports: Partial<WebNetworkPorts> = {}) {
  // By default a host resolves to itself, so no test depends on real DNS. Tests about names pass
  // their own `findAddresses`, which wins because `ports` is spread last.
  const findAddresses = async (host: string) => [{ address: host, family: 4 }];
  const desktop = createMemoryDesktop();
  const { webPages: pages, schemes } = desktop;
  const network = createWebNetwork({
    proxyAddress: async () => undefined,
    isOwnPort: () => false,
    isOnlinePreview: () => false,
    findAddresses,
    previews: schemes.routeTo("riziro-file"),
    certificates: { isRefused: async () => false },
    logInAgain: async () => {},
    ...ports,
  });
  await pages.open({ profile: "a", proxyAddress: "" });
  const page = pages.all()[0]!;
  // The guard is awaited before the navigation is told, so it is in place when the page gets the
  // address by which its requests are judged.
  await network.guard(page);
  page.tell({ name: "Page.frameNavigated", payload: { frame: { url: topAddress } } } as never);
  const { proxyAddress, proxyLogin: login } = await network.proxy();
  const uri = `http://${login.username}:${login.password}@${proxyAddress}`;
  // With `proxyTunnel: false`, undici hands a plain HTTP request to the proxy itself instead of
  // opening a CONNECT tunnel first.
  const dispatcher = new ProxyAgent({ uri, proxyTunnel: false });
  ends.push(network.end, () => dispatcher.destroy());

  return {
    network,
    desktop,
    /** What becomes of a step to another page. */
    leave(url: string) {
      const payload = { requestId: "2", request: { url }, resourceType: "Document", frameId: "top" };
      page.tell({ name: "Fetch.requestPaused", payload } as never);
      // Nothing is awaited here, so the tests that read this verdict also demand that a page's
      // navigation is decided while the event is being handled.
      return page.commands.at(-1);
    },
    /** As a picture in the page does. Browsers ask only about addresses that look local. */
    async load(url: string, isHeld = true, headers = {}): Promise<string> {
      if (isHeld) {
        const payload = { requestId: "1", request: { url }, resourceType: "Image", frameId: "top" };
        page.tell({ name: "Fetch.requestPaused", payload } as never);
        // The verdict on a picture may come after some promises. One turn of the event loop lets
        // them finish before the last command is read.
        await new Promise(setImmediate);
        // The word "blocked" marks a refusal by the page's guard. A rejection without it comes
        // from the request through the proxy further down, and some tests tell the two apart.
        if (page.commands.at(-1)?.name === "Fetch.failRequest") throw new Error("blocked");
      }
      return (await request(url, { dispatcher, headers })).body.text();
    },
  };
}

const notOurs = "受管浏览器不能访问 Riziro 自己的服务。";
const notFromPublic = "公网页面不得访问本机或私网子资源。";

test("a local page reaches this machine, but nothing of ours", async () => {
  // The set is read at each question, so adding the port later turns an address that has just
  // worked into a refused one, without a new network.
  const own = new Set<number>();
  const { load, network } = await browse("http://localhost:1/", { isOwnPort: (each) => own.has(each) });
  const address = `http://127.0.0.1:${port}/a?b`;
  await expect(load(address, false)).rejects.toThrow(); // nobody has asked for it in a page
  expect(network.whyRefused(address)).toBe(notFromPublic);
  expect(await load(address)).toBe(`127.0.0.1:${port}/a?b`);
  // A successful load also clears the reason that the earlier refusal left for this address.
  expect(network.whyRefused(address)).toBeUndefined();
  own.add(port);
  await expect(load(address)).rejects.toThrow();
  expect(network.whyRefused(address)).toBe(notOurs);
  await expect(load("http://localhost:9/")).rejects.toThrow();
  expect(network.whyRefused("http://localhost:9/")).toMatch("拒绝连接");
});

test("a public page does not reach this machine, whatever its names lead to", async () => {
  let answer = "10.0.0.5";
  const { load, network } = await browse("https://a.example/", {
    findAddresses: async () => [{ address: answer, family: 4 }],
  });
  await expect(load(`http://127.0.0.1:${port}/`)).rejects.toThrow("blocked");
  // A browser would not ask about this name, because it does not look local. The refusal must
  // therefore come from the proxy, once the lookup has led to 10.0.0.5.
  await expect(load(`http://b.example:${port}/`, false)).rejects.toThrow();
  expect(network.whyRefused(`http://b.example:${port}/`)).toBe("受管浏览器拒绝访问解析到本机或私网的地址。");
  await expect(network.checkPageAddress("b.example")).rejects.toThrow("解析到本机或私网");
  answer = "::ffff:127.0.0.1";
  await expect(network.checkPageAddress("c.example")).rejects.toThrow("解析到本机或私网");
});

test.each(["http", "socks5"])("what is public goes through the person's %s proxy", async (scheme) => {
  const proxy = await startLoopbackProxy({ login: "我:a b", tunnelsTo: `127.0.0.1:${port}` });
  ends.push(proxy.close);
  let questions = 0;
  const { load, network } = await browse("http://localhost:1/", {
    async proxyAddress() {
      questions += 1;
      // The login is percent-encoded in the address, while the proxy expects it decoded, as `我:a
      // b`. A space and a character beyond ASCII show that the decoding works.
      return `${scheme}://${encodeURIComponent("我")}:a%20b@${proxy.address}`;
    },
    async findAddresses(host) {
      // Two names fail to resolve here for different ends: `only-there.example` is known to the
      // proxy alone, and `localhost.localdomain` must count as this machine without any lookup.
      if (host === "only-there.example" || host === "localhost.localdomain") throw new Error("ENOTFOUND");
      return [{ address: host === "hidden.example" ? "192.168.0.1" : host, family: 4 }];
    },
  });
  if (scheme === "socks5") expect(await load("http://only-there.example/", false)).toBe("only-there.example/");
  else await expect(load("http://only-there.example/", false)).rejects.toThrow();
  // Both kinds of proxy are asked by name, since this machine found no address. The http proxy
  // notes the bare host, the socks5 proxy the host with port 80.
  expect(proxy.targets).toEqual([scheme === "http" ? "only-there.example" : "only-there.example:80"]);
  await expect(load("http://hidden.example/", false)).rejects.toThrow();
  for (const own of ["127.0.0.1", "localhost.localdomain"])
    expect(await load(`http://${own}:${port}/here`)).toContain("/here");
  // Still one target: the name with a private address was refused, and both names of this machine
  // were reached directly, past the person's proxy.
  expect(proxy.targets).toHaveLength(1);
  expect(await network.checkPageAddress("only-there.example")).toBe("https://only-there.example/");
  // Four loads and one page check have shared a single answer about the proxy.
  expect(questions).toBe(1);
});

test.each(["http", "socks5"])("the person's %s proxy gets the address that was checked for a name", async (scheme) => {
  const proxy = await startLoopbackProxy({ tunnelsTo: `127.0.0.1:${port}` });
  ends.push(proxy.close);
  const { load, network } = await browse("https://a.example/", {
    proxyAddress: async () => `${scheme}://${proxy.address}`,
    async findAddresses(host) {
      if (host.startsWith("hidden")) throw new Error("ENOTFOUND");
      return [{ address: "1.2.3.4", family: 4 }];
    },
  });
  expect(await load("http://a.example:81/x", false)).toBe("a.example:81/x");
  const { proxyAddress, proxyLogin: login } = await network.proxy();
  const dispatcher = new ProxyAgent({
    uri: `http://${login.username}:${login.password}@${proxyAddress}`,
    proxyTunnel: true,
  });
  ends.push(() => dispatcher.destroy());
  // As a web socket does.
  expect(await (await request("http://b.example:82/y", { dispatcher })).body.text()).toBe("b.example:82/y");
  // The proxy was told the checked address, yet the server above still saw the names in the Host
  // header. If the proxy got the name, it could resolve it to something other than what was
  // checked.
  expect(proxy.targets).toEqual(["1.2.3.4:81", "1.2.3.4:82"]);
  // To the proxy, this name could mean our machine.
  await expect(load("http://hidden.example/", false)).rejects.toThrow();
  expect(network.whyRefused("http://hidden.example/")).toContain("无法确认目标网站的公网地址");
});

test("a proxy that opens no tunnel to a site without encryption gets its name", async () => {
  const proxy = await startLoopbackProxy({ refusesTunnels: true });
  ends.push(proxy.close);
  const { load } = await browse("https://a.example/", {
    proxyAddress: async () => `http://${proxy.address}`,
    findAddresses: async () => [{ address: "1.2.3.4", family: 4 }],
  });
  expect(await load(`http://a.test:${port}/x`, false)).toBe(`a.test:${port}/x`);
});

test("a worker that no page answers for reaches this machine only from here", async () => {
  const { load } = await browse("http://localhost:1/");
  const place = `http://127.0.0.1:${port}`;
  await load(`${place}/page`);
  // With no page to judge by, the headers must show where the request comes from. Another site's
  // referer, a cross-site mark and no hint at all are each refused; the same origin in either
  // header is enough.
  for (const headers of [{ referer: "http://a.example/" }, { "sec-fetch-site": "cross-site" }, {}]) {
    await expect(load(`${place}/other`, false, headers)).rejects.toThrow();
  }
  for (const headers of [{ referer: `${place}/worker.js` }, { "sec-fetch-site": "same-origin" }]) {
    expect(await load(`${place}/other`, false, headers)).toContain("/other");
  }
});

test("a proxy that wants another login is named as the reason", async () => {
  const proxy = await startLoopbackProxy({ login: "me:right" });
  ends.push(proxy.close);
  const { load, network } = await browse("https://a.example/", {
    proxyAddress: async () => `http://me:wrong@${proxy.address}`,
  });
  await expect(load("http://b.example/", false)).rejects.toThrow();
  expect(network.whyRefused("http://b.example/")).toContain("代理要求登录");
});

test("service workers answer for sites of this machine, but never for a page that leaves a local file", async () => {
  const { load, leave, desktop } = await browse("https://a.example/", {
    previews: { proxyAddress: "127.0.0.1:1", serves: (name) => name.endsWith(".preview") },
  });
  const page = desktop.webPages.all()[0]!;
  const address = `http://127.0.0.1:${port}/`;
  // The page has only begun to go to the local address. That must already let the worker's request
  // through, although no frame has arrived there.
  page.tell({ name: "Page.frameStartedNavigating", payload: { frameId: "top", url: address } } as never);
  // As the worker does, which belongs to no page yet.
  expect(await load(address, false)).toBe(`127.0.0.1:${port}/`);
  leave("http://a.preview/");
  leave(address);
  const bypasses = page.commands.filter(({ name }) => name === "Network.setBypassServiceWorker");
  // Going to a preview turns the bypass on, and going to a site of this machine turns it off
  // again. The exact list also rules out further switches.
  expect(bypasses.map(({ parameters }) => parameters)).toEqual([{ bypass: true }, { bypass: false }]);
});

test.each([
  ["https://a.example/", "http://localhost:1/", "Fetch.continueRequest"],
  ["http://localhost:1/", "https://a.example/", "Fetch.failRequest"],
])("between %s and %s each request is judged by the page that makes it", async (before, after, verdict) => {
  const { leave, desktop } = await browse(before);
  const page = desktop.webPages.all()[0]!;
  const tell = (name: string, payload: object) => page.tell({ name, payload } as never);
  const ask = (requestId: string) =>
    tell("Fetch.requestPaused", {
      requestId,
      networkId: requestId,
      request: { url: "http://127.0.0.1/" },
      resourceType: "Script",
    });
  const verdictOn = (id: string) =>
    page.commands.find(({ parameters }) => (parameters as { requestId?: string }).requestId === id)?.name;
  // The page is on its way but has not arrived. "new" is asked for before the arrival and gets the
  // verdict of the next page; "old" was announced before it but is paused after it, and must not
  // get that verdict.
  leave(after);
  ask("new");
  tell("Network.requestWillBeSent", { requestId: "old", type: "Ping", request: { url: "http://127.0.0.1/" } });
  tell("Page.frameNavigated", { frame: { url: after } });
  ask("old");
  await vi.waitFor(() => expect(verdictOn("new")).toBe(verdict));
  expect(verdictOn("old")).not.toBe(verdict);
});

test("without an answer about the proxy nothing is sent", async () => {
  const { load, network } = await browse("https://a.example/", {
    proxyAddress: () => Promise.reject(new Error("无法得知系统的代理")),
  });
  await expect(load("http://b.example/", false)).rejects.toThrow();
  expect(network.whyRefused("http://b.example/")).toBe("无法得知系统的代理");
});

test("a page that shows a local file leads out of itself only when the person wants it", async () => {
  const preview = "http://a.preview/";
  const { network, leave, desktop } = await browse(preview, {
    previews: { proxyAddress: "127.0.0.1:1", serves: (name) => name.endsWith(".preview") },
  });
  const refusal = { name: "Fetch.failRequest", parameters: { requestId: "2", errorReason: "Aborted" } };
  const passes = { name: "Fetch.continueRequest" };
  expect(leave("https://1.1.1.1/?secret")).toMatchObject(refusal);
  expect(leave("http://b.preview/")).toMatchObject(passes);
  const [page] = desktop.webPages.all();
  network.sends(page!, "https://1.1.1.1/typed");
  // The permission holds for one step to exactly the typed address. The variant with `#secret` is
  // refused without using it up, the first `typed` spends it, and the second is refused again.
  expect(["typed#secret", "typed", "typed"].map((name) => leave(`https://1.1.1.1/${name}`)?.name)).toEqual([
    refusal.name,
    passes.name,
    refusal.name,
  ]);
  // A press reported from inside the page also counts as the person's wish, this time without
  // naming an address beforehand.
  const pressed = { name: "Runtime.bindingCalled", payload: { name: "riziroPressed" } };
  page!.tell(pressed as never);
  expect(leave("https://1.1.1.1/clicked")).toMatchObject(passes);
});

test("the proxy serves nobody without its login, and keeps no crowd of strangers", async () => {
  const { network } = await browse("http://localhost:1/");
  const { proxyAddress } = await network.proxy();
  const address = `http://a.example:${port}/`;
  // Both ways into the proxy are tried without a login, the plain request and the CONNECT tunnel.
  // Each must end with 407 and leave no reason behind for the address.
  for (const proxyTunnel of [false, true]) {
    const dispatcher = new ProxyAgent({ uri: `http://${proxyAddress}`, proxyTunnel });
    ends.push(() => dispatcher.destroy());
    await expect(request(address, { dispatcher })).rejects.toThrow("407");
  }
  expect(network.whyRefused(address)).toBeUndefined();

  const [host, at] = proxyAddress.split(":");
  // The empty error handler is needed because a socket error without a listener would throw and
  // end the test run. More than half of the 300 silent connections must be closed by the other
  // side.
  const crowd = Array.from({ length: 300 }, () => connect(Number(at), host).on("error", () => {}));
  ends.push(() => crowd.forEach((socket) => socket.destroy()));
  await vi.waitFor(() => expect(crowd.filter(({ closed }) => !closed).length).toBeLessThan(150));
});
