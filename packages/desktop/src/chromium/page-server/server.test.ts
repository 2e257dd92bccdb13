/*
 * Sends requests and WebSocket lines to a running page server, as a browser with it as proxy
 * would, and checks what is served and what is refused. All tests share one server, one admitted
 * line and two sets of headers: `ours` may load, `speaking` may also use the line. Tests that open
 * a line do so under a page name of their own, so that pushes sent to an earlier page are not
 * delivered again.
 */
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { linePath, synchronousPath, ticketHeader, toText } from "@riziro/shared/wire";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import type { DesktopWindow } from "../../runtime";
import type { PageLine, PageServer } from "./contract";
import { createPageServer } from "./server";
import { ask, cookieOf, openLine, ticketOf } from "./test-browser";

/**
 * The tests only look at whether this object comes back to handlers and callbacks, so an id is
 * enough.
 */
const window = { id: "main" } as DesktopWindow;
const navigationRefused = vi.fn();
let folder: string;
let server: PageServer;
let line: PageLine;
let ours: Record<string, string>;
let speaking: Record<string, string>;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "page-server-"));
  server = await createPageServer({
    folder,
    startPage: () => "",
    // Echoes the expression, which lets a test see what the server made of the name that a page
    // sent.
    filePath: async (_, expression) => `path of ${expression}`,
    navigationRefused,
  });
  server.schemes.serve("app", ({ path, query }) => ({ status: 200, body: `page ${path} ${query.get("window")}` }));
  // The status tells whether the range header reached the handler, and the cache header whether a
  // feature can replace the default `no-store`. The body is a stream, unlike the text of the app's
  // page.
  server.schemes.serve("riziro-file", ({ host, path, range }) => ({
    status: range ? 206 : 200,
    headers: { "content-type": "text/plain", "cache-control": "max-age=60" },
    body: Readable.from([`${host} ${path}`]),
  }));
  line = server.admit({ window });
  // A foreign cookie stands first, so ours has to be found among several.
  ours = { host: "app.localhost", cookie: `other=1; ${cookieOf(server)}` };
  speaking = { ...ours, origin: "http://app.localhost", [ticketHeader]: ticketOf(line) };
});

// The server closes before its folder goes.
afterAll(async () => {
  await server.close();
  await rm(folder, { recursive: true });
});

describe("only our own browser gets anything", () => {
  // A browser writes the whole address into the request line when it speaks to a proxy; the row
  // with a bare path below lacks it.
  const page = "GET http://app.localhost/index.html?window=planning";

  test("our page, with its protection", async () => {
    const { status, headers, body } = await ask(server, page, { ...ours, "sec-fetch-site": "none" });
    expect([status, body]).toEqual([200, "page index.html planning"]);
    for (const header of [
      "frame-ancestors 'none'",
      "nosniff",
      "cache-control: no-store",
      "resource-policy: same-origin",
    ])
      expect(headers).toContain(header);
  });

  // The headers are functions because the table is built before `beforeAll` has filled `ours`.
  // Most rows change one thing in a request that would otherwise pass. The guessed file address
  // has "id" where the proof belongs, and an empty host.
  test.each<[string, string, () => Record<string, string>]>([
    ["no cookie", page, () => ({ host: "app.localhost" })],
    ["a wrong cookie", page, () => ({ ...ours, cookie: cookieOf(server).replace(/.$/, "x") })],
    ["another host", page, () => ({ ...ours, host: "localhost" })],
    ["a page of another origin", page, () => ({ ...ours, origin: "http://evil.localhost" })],
    ["a sandboxed frame", page, () => ({ ...ours, origin: "null" })],
    ["a request from another site", page, () => ({ ...ours, "sec-fetch-site": "cross-site" })],
    ["a request from a sibling", page, () => ({ ...ours, "sec-fetch-site": "same-site" })],
    ["a direct request, not to a proxy", "GET /index.html", () => ours],
    ["a name that points here", "GET http://evil.example/index.html", () => ({ ...ours, host: "evil.example" })],
    ["our address by number", "GET http://127.0.0.1/index.html", () => ({ ...ours, host: "127.0.0.1" })],
    ["a guessed file address", "GET http://id.riziro-file.localhost/", () => ({ host: "id.riziro-file.localhost" })],
    ["a tunnel to the world", "CONNECT example.com:443", () => ({ host: "example.com:443" })],
    ["a tunnel to another port", "CONNECT app.localhost:8080", () => ({ host: "app.localhost:8080" })],
  ])("%s: refused", async (_, requestLine, headers) => {
    expect(await ask(server, requestLine, headers())).toMatchObject({ status: 403, body: "" });
  });

  // These requests carry valid headers, so only the path can stop them. The first four decode to a
  // slash, a backslash or a null character inside one segment, and a lone "%" cannot be decoded at
  // all.
  test.each(["%2e%2e%2fsecret", "a/..%2fsecret", "a%5c..%5csecret", "a%00", "%"])(
    "the path %s: refused",
    async (path) => {
      expect((await ask(server, `GET http://app.localhost/${path}`, ours)).status).toBe(400);
    },
  );
});

// Only the first host fits a label as it stands. The empty one becomes "x-0"; "x-1" has the
// reserved beginning and becomes "x-0.782d31"; a hundred letters make 200 hexadecimal digits,
// split into labels of 60, 60, 60 and 20.
test.each(["0f6f0a3e-1c9d-4f7e-9f57-3a1d1f0e4b11", "", "Ocean 海洋.x", "x-1", "a".repeat(100)])(
  "a scheme's own host %j and path survive the address",
  async (host) => {
    // Each segment is encoded by itself: the slash still separates, while "?", "#" and "%" stay
    // part of the file name.
    const address = server.schemes.addressOf("riziro-file", "文件夹/a b?#%.txt", host);
    const url = new URL(address);
    // No cookie is sent and the origin is that of a sandboxed frame, so the proof in the host name
    // alone must admit the request.
    const { status, headers, body } = await ask(server, `GET ${url.href}`, {
      host: url.host,
      origin: "null",
      range: "bytes=0-",
    });
    expect(status).toBe(206);
    expect(body).toContain(`${host} 文件夹/a b?#%.txt`);
    expect(headers).toContain("access-control-allow-origin: *");
    expect(headers).toContain("cache-control: max-age=60");

    // Swaps the last digit of the proof, the character before ".riziro-file". A "0" becomes "1"
    // and anything else "0", so the result differs whatever the key is.
    const forged = url.host.replace(/.(?=\.riziro-file)/, (digit) => (digit === "0" ? "1" : "0"));
    expect((await ask(server, `GET http://${forged}/`, { host: forged })).status).toBe(403);
  },
);

// The 200 gets the same policy, because this handler names none of its own. In the second row the
// last segment decodes to "a/b", which is refused as a path.
test("what a feature refuses has the origin of its pages, but shows and runs nothing", async () => {
  const { host, href } = new URL(server.schemes.addressOf("riziro-file", "a", "b"));
  for (const [requestLine, headers, status] of [
    [`GET ${href}`, {}, 200],
    [`GET ${href}%2fb`, {}, 400],
    [`POST ${href}`, {}, 405],
    [`GET ${href}`, { "service-worker": "script" }, 403],
  ] as const) {
    const answer = await ask(server, requestLine, { host, ...headers });
    expect(answer.status).toBe(status);
    expect(answer.headers).toContain("content-security-policy: default-src 'none'; sandbox");
  }
});

test("addresses are the same at every start", async () => {
  // A second server on the same folder reads the kept address key, but draws a new cookie secret.
  const again = await createPageServer({ folder, startPage: () => "", filePath: async () => "", navigationRefused });
  expect(again.schemes.addressOf("riziro-plugin", "a", "notes")).toBe(
    server.schemes.addressOf("riziro-plugin", "a", "notes"),
  );
  expect(again.cookies).not.toEqual(server.cookies);
  await again.close();
});

describe("the line", () => {
  // Defaults are evaluated at each call, so `speaking` and `line` are set by then. `received` is
  // the count of pushes that the page claims to have.
  const open = (headers = speaking, ticket = ticketOf(line), page = "one", received = 0) =>
    openLine(server, `${linePath}?page=${page}&received=${received}`, headers, ticket);

  test.each<[string, () => Promise<unknown>]>([
    ["without a ticket", () => open(speaking, "x")],
    ["without the cookie", () => open({ origin: "http://app.localhost" })],
    ["from another origin", () => open({ ...speaking, origin: "http://evil.localhost" })],
    ["from a sandboxed frame", () => open({ ...speaking, origin: "null" })],
    ["to another path", () => openLine(server, "/", speaking, ticketOf(line))],
  ])("%s: refused", async (_, attempt) => {
    await expect(attempt()).rejects.toThrow("403");
  });

  test("calls, notices and pushes cross whole and in order; failures say why", async () => {
    const minimized = vi.fn();
    // The handlers are released at the end, because later tests use the same server.
    const releases = [
      server.messages.handle("settings:get-system-theme", () => {
        // Pushed while the call is still being handled, so it must reach the page before the
        // answer.
        line.send("settings:system-theme-changed", [true]);
        return [undefined, new Uint8Array([1, 2])] as never;
      }),
      server.messages.handle("window:close", async ({ window: sender }) => minimized(sender)),
      server.messages.handle("updater:acknowledge", () => {
        // A blank message tells the user nothing; the page must get a general text instead, with
        // the code kept.
        throw Object.assign(new Error(" "), { code: "E_NO" });
      }),
    ];
    // No page is connected yet. The push has to wait and then follow the "connected" frame.
    line.send("settings:system-theme-changed", [false]);
    const page = await open();
    page.send(["call", 1, "settings:get-system-theme", []]);
    await vi.waitFor(() => expect(page.frames).toHaveLength(4));
    expect(page.frames).toEqual([
      ["connected", true],
      ["push", "settings:system-theme-changed", [false]],
      ["push", "settings:system-theme-changed", [true]],
      ["answer", 1, [undefined, new Uint8Array([1, 2])]],
    ]);

    page.send(["call", 2, "updater:acknowledge", []]);
    page.send(["call", 3, "settings:get", []]);
    page.send(["call", 4, "agent-preview:capture", ["id"]]);
    page.send(["call", 5, "window:close", []]);
    // The page names a global that holds the file. "document.cookie" must fail rather than come
    // back as a path, or a page could have any expression evaluated.
    page.send(["file-path", 6, "riziroFile1"]);
    page.send(["file-path", 7, "document.cookie"]);
    page.send(["navigation-refused", "https://example.com/"]);
    // Four frames from before and six replies; the refused navigation gets none.
    await vi.waitFor(() => expect(page.frames).toHaveLength(10));
    // Replies are compared by call number, since their order is not fixed.
    expect(Object.fromEntries(page.frames.slice(4).map(([kind, id, value]) => [id, [kind, value]]))).toEqual({
      2: ["failure", { message: "操作失败", code: "E_NO" }],
      3: ["failure", { message: "此功能尚未提供" }],
      4: ["failure", { message: "此功能尚未提供" }],
      5: ["answer", undefined],
      6: ["answer", "path of globalThis.riziroFile1"],
      7: ["failure", { message: "无效的文件" }],
    });
    expect(minimized).toHaveBeenCalledWith(window);
    expect(navigationRefused).toHaveBeenCalledWith(window, "https://example.com/");
    releases.forEach((release) => release());
    await page.close();
  });

  test("a large message is fetched, once, and only with the ticket", async () => {
    const page = await open(speaking, ticketOf(line), "two");
    // Each character takes three bytes in UTF-8, 600,000 in all, so the push comes as a parcel.
    const large = "大".repeat(200_000);
    line.send("settings:theme-settings-changed", [large]);
    await vi.waitFor(() => expect(page.parcels).toHaveLength(1));
    const fetchParcel = (headers: Record<string, string>) =>
      ask(server, `GET http://app.localhost${page.parcels[0]}`, headers);
    // The refusal must not use up the parcel: the next fetch still gets it, and only the one after
    // finds nothing.
    expect((await fetchParcel(ours)).status).toBe(403);
    expect((await fetchParcel(speaking)).body).toContain(large);
    expect((await fetchParcel(speaking)).status).toBe(404);
    await page.close();
  });

  test("a synchronous message answers what the host did, for an admitted page only", async () => {
    // Answers true only if the whole text has arrived.
    const release = server.messages.handleSync("scratch-pad:save-sync", (_, content) => content.length === 3_000_000);
    const send = (headers: Record<string, string>, name = "scratch-pad:save-sync") =>
      ask(server, `POST http://app.localhost${synchronousPath}`, headers, toText([name, ["x".repeat(3_000_000)], 0]));
    expect((await send(speaking)).body).toBe('["answer",true]');
    // Without a synchronous handler of that name the page gets a failure in the body, not a
    // refused request.
    expect((await send(speaking, "window:close")).body).toContain("此功能尚未提供");
    expect((await send(ours)).status).toBe(403);
    expect((await send({ ...speaking, origin: "null" })).status).toBe(403);
    release();
  });

  test("a window closes when its page has saved, or when the time is up", async () => {
    // The earlier tests have closed their pages, so there is nobody to ask.
    await line.prepareClose(10_000);
    const page = await open(speaking, ticketOf(line), "three");
    // Not awaited here, since it ends only after the page has answered the "save" frame below.
    const prepared = line.prepareClose(10_000);
    await vi.waitFor(() => expect(page.frames).toContainEqual(["save"]));
    page.send(["saved", true]);
    await prepared;
    // The page stays silent this time, so the limit of 10 ms has to end the wait.
    await line.prepareClose(10);
    await page.close();
  });
});

test("tunnels that prove nothing cannot pile up, and push out no page", async () => {
  // This page is connected before the flood, and so is the oldest connection when the limit is
  // reached.
  const page = await openLine(server, `${linePath}?page=flood&received=0`, speaking, ticketOf(line));
  const sockets: Socket[] = [];
  for (let count = 0; count < 300; count++) {
    // The server cuts many of these sockets off; without a listener such an error would be thrown.
    const socket = connect(Number(server.proxyAddress.split(":")[1]), "127.0.0.1").on("error", () => {});
    socket.write("CONNECT app.localhost:80 HTTP/1.1\r\n\r\n");
    // Waits for the server's reply, so the tunnels come one after another.
    await once(socket, "data");
    sockets.push(socket);
  }
  // At least 172 of the 300 must have been closed.
  await vi.waitFor(() => expect(sockets.filter(({ closed }) => !closed).length).toBeLessThanOrEqual(128));
  // A push that still arrives shows that the page kept its connection.
  const heard = page.frames.length;
  line.send("settings:theme-settings-changed", []);
  await vi.waitFor(() => expect(page.frames.length).toBeGreaterThan(heard));
  for (const socket of sockets) socket.destroy();
});
