/*
 * Runs the HTTP client against real servers on loopback, namely a model provider, bare sockets and
 * a proxy, so that routing, unpacking, cancelling and the wording of failures all pass through the
 * real network library. The helpers push the release of what they start onto one shared list,
 * which the hook empties after each test. The client sends requests for this machine past any
 * proxy, so tests that need a proxy first rewrite the provider's address with `asElsewhere`.
 */
import { createServer } from "node:net";
import type { AddressInfo } from "node:net";
import { brotliCompressSync, gzipSync } from "node:zlib";
import { afterEach, expect, test } from "vitest";
import { asElsewhere, startLoopbackProxy } from "../../../../tools/loopback-proxy";
import { startModelProvider, type ModelProvider } from "../../../../tools/model-provider";
import { startLoopbackServer } from "../../../../tools/testing/loopback-server";
import { createHttpClient, HttpFailure, type HttpClient } from ".";

const releases: (() => unknown)[] = [];
// `splice(0)` empties the list before anything is awaited, so no release runs again after the next
// test. Backwards, a client made after its server drops its kept connections before that server
// closes.
afterEach(async () => {
  for (const release of releases.splice(0).reverse()) await release();
});

/**
 * The proxy is asked for through a function, so a test can change it between requests or let it
 * throw. The async wrapper turns such a throw into a rejection.
 */
function clientThrough(proxyUrl: () => string | undefined = () => undefined): HttpClient {
  const client = createHttpClient({ proxyUrl: async () => proxyUrl(), userAgent: "Riziro/test" });
  releases.push(() => client.close());
  return client;
}

async function provider(): Promise<ModelProvider> {
  const started = await startModelProvider({ key: "k" });
  releases.push(() => started.close());
  return started;
}

/** A server that is no web server. */
async function rawServer(answer: string): Promise<string> {
  // Answers as soon as somebody connects, without reading the request. The empty error listener is
  // needed: a client that breaks off would otherwise raise an unhandled error and end the test
  // run.
  const server = createServer((socket) => void socket.on("error", () => {}).end(answer));
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  releases.push(() => server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Matches the key "k" with which `provider` starts its server.
 */
const headers = { Authorization: "Bearer k" };

test("an answer comes whole, in part, or in pieces; a redirect is not followed", async () => {
  const { url, requests } = await provider();
  const client = clientThrough();
  const whole = await client.send({ url: `${url}/v1/models`, headers });
  expect(whole.status).toBe(200);
  const { text } = await whole.readText(10_000);
  expect(JSON.parse(text)).toMatchObject({ object: "list" });
  expect(requests[0]?.headers).toMatchObject({ "user-agent": "Riziro/test" });

  // `readText` cuts the piece at ten bytes but counts its whole length, so the count exceeds ten
  // and `isComplete` is false. Comparing with ten characters works while each of them takes one
  // byte.
  const part = await client.send({ url: `${url}/v1/models`, headers });
  expect(await part.readText(10)).toEqual({ text: text.slice(0, 10), isComplete: false });

  const redirect = await client.send({ url: `${url}/redirect/v1/models`, headers });
  expect([redirect.status, redirect.headers["location"]]).toEqual([307, `${url}/v1/models`]);
  // Two reads and one redirect make three; following the redirect would have made a fourth.
  expect(requests).toHaveLength(3);
});

test.each([
  ["GZip", gzipSync],
  ["br", brotliCompressSync],
  ["gzip, as it only says,", (text: string) => text],
])("an answer that is packed with %s though nobody asked for that, is read", async (packing, pack) => {
  // The row's title doubles as the header: "gzip, as it only says," is cut at the comma to "gzip".
  // That row sends plain text, whose first byte 0xe4 is neither 0x1f nor 0x78, so it is passed on
  // without unpacking.
  const { url, close } = await startLoopbackServer((request, response) =>
    response.writeHead(200, { "content-encoding": packing.split(",")[0] }).end(request.url === "/" ? pack("中文") : ""),
  );
  releases.push(close);
  const read = async (path: string) => (await (await clientThrough().send({ url: url + path })).readText(100)).text;
  // The empty answer still claims to be packed; the reader must end without a first piece to look
  // at.
  expect([await read("/"), await read("/empty")]).toEqual(["中文", ""]);
});

test("a text is read in the encoding that it names", async () => {
  // These are the two characters 中文 in GBK, and no valid UTF-8. An unknown charset name makes
  // `TextDecoder` throw, and the fallback then reads them as UTF-8 with replacement characters.
  const bytes = Buffer.from([0xd6, 0xd0, 0xce, 0xc4]);
  const read = async (type: string) => {
    const { url, close } = await startLoopbackServer((_, response) =>
      response.writeHead(200, { "content-type": type }).end(bytes),
    );
    releases.push(close);
    return (await (await clientThrough().send({ url })).readText(100)).text;
  };
  expect([await read("text/plain; charset=GBK"), await read("text/plain; charset=nobody-knows")]).toEqual([
    "中文",
    new TextDecoder().decode(bytes),
  ]);
});

test("a request ends when it is cancelled or when the other side says nothing, and others go on", async () => {
  const { url, requests } = await provider();
  const client = clientThrough();
  const cancel = new AbortController();
  const silent = client.send({ url: `${url}/silence/v1/models`, signal: cancel.signal });
  // Waiting until the first request has arrived fixes the order of `requests`, on which the last
  // line relies, and makes sure that the abort hits a request under way.
  await expect.poll(() => requests.length).toBe(1);
  const impatient = client.send({ url: `${url}/silence/v1/models`, answerTimeoutMs: 1000 });
  await expect(impatient).rejects.toMatchObject({ kind: "timeout" });
  cancel.abort(new Error("enough"));
  // The caller gets the signal's own reason, not an `HttpFailure`.
  await expect(silent).rejects.toThrow("enough");
  expect((await client.send({ url: `${url}/v1/models`, headers })).status).toBe(200);
  // Polled, because the server learns only a little later that a connection was dropped.
  await expect.poll(() => requests.map(({ isAbandoned }) => isAbandoned)).toEqual([true, true, false]);
});

test("what went wrong is said in a sentence without path and key", async () => {
  const { url } = await provider();
  const client = clientThrough();
  const failureAt = async (address: string) => {
    // Some failures come before the answer begins and others while it is read, so both steps share
    // one catch.
    const reading = client.send({ url: `${address}/v1/models?key=secret` }).then((answer) => answer.readText(1000));
    const failure = await reading.catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(HttpFailure);
    expect(String(failure)).not.toMatch(/secret|models/);
    return (failure as HttpFailure).message;
  };
  expect(await failureAt(`${url}/cut`)).toMatch(/^与 127\.0\.0\.1:\d+ 的连接在回答完成前中断了$/);
  // Counts on nobody listening on port 9 of this machine.
  expect(await failureAt("http://127.0.0.1:9")).toMatch(/^127\.0\.0\.1:9 拒绝连接/);
  expect(await failureAt("http://no-such-host.invalid")).toMatch(/^找不到 no-such-host\.invalid/);
  expect(await failureAt(`http://${await rawServer("SSH-2.0\r\n")}`)).toMatch(/不是 HTTP/);
  expect(await failureAt(url.replace("http:", "https:"))).toMatch(/不支持 https/);
  for (const way of ["content-length: 9", "transfer-encoding: chunked"]) {
    // Cutting three characters leaves "5\r\nhell" as the body. That is seven bytes where the
    // length promises nine, or four bytes of a chunk that promises five. Both must give the same
    // sentence.
    const half = await rawServer(`HTTP/1.1 200 OK\r\nconnection: close\r\n${way}\r\n\r\n5\r\nhello\r\n`.slice(0, -3));
    expect(await failureAt(`http://${half}`)).toMatch(/在回答完成前中断了$/);
  }
});

test.each(["http", "socks5"])("with a %s proxy every request goes through it, and none around it", async (scheme) => {
  const { url: own, requests } = await provider();
  const url = asElsewhere(own);
  const proxy = await startLoopbackProxy();
  releases.push(proxy.close);
  // The client asks again for each request, so assigning this variable moves the same client to
  // another proxy, or to none.
  let proxyUrl: string | undefined = `${scheme}://${proxy.address}`;
  const client = clientThrough(() => proxyUrl);
  expect((await client.send({ url: `${url}/v1/models`, headers })).status).toBe(200);
  expect(proxy.targets).toEqual([new URL(url).host]);

  proxyUrl = `${scheme}://127.0.0.1:9`;
  await expect(client.send({ url: `${url}/v1/models` })).rejects.toMatchObject({ kind: "proxy" });
  // Still one: with a dead proxy the request fails instead of going directly to the provider.
  expect(requests).toHaveLength(1);
  proxyUrl = undefined;
  expect((await client.send({ url: `${own}/v1/models`, headers })).status).toBe(200);
  expect(proxy.targets).toHaveLength(1);
});

test("no proxy hears of a request to this machine, and none is needed for it", async () => {
  const { url } = await provider();
  const proxy = await startLoopbackProxy();
  releases.push(proxy.close);
  const client = clientThrough(() => `http://${proxy.address}`);
  // Throws whenever it is asked, so a request that gets by shows that the proxy setting was not
  // even read.
  const lost = clientThrough(() => {
    throw new Error("代理设置无法读取");
  });
  for (const name of ["127.0.0.1", "localhost", "model.localhost", "0.0.0.0", "[::ffff:127.0.0.1]"]) {
    for (const one of [client, lost]) {
      // Holds either the answer or the failure as text. An answer turns into "[object Object]",
      // which passes the check for the proxy's word too.
      const failure = await one.send({ url: `${url.replace("127.0.0.1", name)}/v1/models`, headers }).catch(String);
      // Not every system knows every name.
      if (name === "127.0.0.1") expect(failure).toMatchObject({ status: 200 });
      else expect(String(failure)).not.toMatch(/代理/);
    }
  }
  expect(proxy.targets).toEqual([]);
  // The counterpart: for an address elsewhere the setting is read, and its error reaches the
  // caller unchanged.
  await expect(lost.send({ url: asElsewhere(url) })).rejects.toThrow("代理设置无法读取");
});

test("a proxy gets its login, says when it is wrong, and may refuse a tunnel", async () => {
  const url = asElsewhere((await provider()).url);
  const proxy = await startLoopbackProxy({ login: "我:a b" });
  releases.push(proxy.close);
  const through = (login: string) => clientThrough(() => `http://${login}@${proxy.address}`);
  // A login within an address has to be percent-encoded; the proxy must get "我:a b" back.
  const right = through(`${encodeURIComponent("我")}:a%20b`);
  expect((await right.send({ url: `${url}/v1/models`, headers })).status).toBe(200);
  // The plain request is handed to the proxy as it is, the encrypted one first asks for a tunnel.
  // A wrong login must read the same in both cases.
  for (const address of [url, url.replace("http:", "https:")]) {
    await expect(through("me:wrong").send({ url: address })).rejects.toThrow("代理要求登录");
  }
});

test.each([
  ["127.0.0.1", false],
  ["10.1.2.3", true],
  ["fe80::1", true],
  // What stands for a name is the proxy's to judge, and so is a name that only the proxy knows.
  ["198.18.0.9", "passes"],
  [undefined, "passes"],
])("a request that stays outside, to a name that leads to %s, with a proxy: %s", async (address, way) => {
  // `way` is false for no proxy, true for a proxy that must not hear of the request, and "passes"
  // for one that forwards it.
  const { url, requests } = await provider();
  const proxy = way && (await startLoopbackProxy());
  if (proxy) releases.push(() => proxy.close());
  const client = createHttpClient({
    proxyUrl: async () => (proxy ? `http://${proxy.address}` : undefined),
    userAgent: "Riziro/test",
    lookup: (_name, _options, done) =>
      address
        ? done(null, [{ address, family: address.includes(":") ? 6 : 4 }])
        : done(Object.assign(new Error(), { code: "ENOTFOUND" }), ""),
  });
  releases.push(() => client.close());
  const sent = client.send({ url: `${asElsewhere(url)}/v1/models`, headers, staysOutside: true });
  if (way === "passes") expect((await sent).status).toBe(200);
  else await expect(sent).rejects.toMatchObject({ kind: "inside" });
  expect(requests).toHaveLength(way === "passes" ? 1 : 0);
  // The provider's own loopback address is turned away in every row, with or without a proxy.
  await expect(client.send({ url, staysOutside: true })).rejects.toMatchObject({ kind: "inside" });
});
