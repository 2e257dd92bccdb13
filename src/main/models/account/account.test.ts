/*
 * Drives the team account end to end over HTTP: sessions and their renewal, the channels that
 * arrive with them, orders, and model requests routed through the account. start() brings up a
 * model provider and an account service and makes a temporary root; the open() it returns then
 * builds an account on that root, as a restart would. Tests steer the service through lifetimeMs,
 * delayMs, lies and revoke, act through page calls or the account itself, and judge by the
 * answers, the files and the requests the service has recorded.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createHttpClient } from "@riziro/desktop/network";
import { layoutOf } from "@riziro/storage/root";
import { createSecretBox } from "@riziro/storage/secrets";
import type { AccountPageRequest } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { startAccountService } from "../../../../tools/account-service";
import { startModelProvider } from "../../../../tools/model-provider";
import { createChannelStore } from "../channels/store/channel-store";
import { createAccount } from ".";

const KEY = "sk-of-the-team";
const HOUR_MS = 3600_000;

async function start() {
  // Everything logged at these three levels is kept, so a test can wait for a line or search the
  // log for tokens and keys.
  const said: unknown[] = [];
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void said.push(...args));
  }
  const models = await startModelProvider({ key: KEY });
  // The provider has to run first, since the service is given its address and the key it accepts.
  const service = await startAccountService({ models: { url: models.url, key: KEY } });
  service.addMember("li@team.test", "secret-1");
  const root = mkdtempSync(join(tmpdir(), "riziro-account-"));
  const layout = layoutOf(root);
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  const { secureStorage } = createMemoryDesktop();
  // The keychains of the systems begin with a mark of their version.
  const keychain = {
    ...secureStorage,
    encrypt: (text: string) => Buffer.concat([Buffer.from("v10"), secureStorage.encrypt(text)]),
    // Drops the three bytes of "v10" that encrypt puts in front; the two must change together.
    decrypt: (bytes: Uint8Array) => secureStorage.decrypt(bytes.subarray(3)),
  };
  const secrets = createSecretBox({ secureStorage: keychain, installationSecretPath: layout.installationSecretPath });
  const end: (() => unknown)[] = [];

  /** As after each start of the program. */
  async function open() {
    // Desktop, channel store and account are new each time, while layout and secrets are shared.
    // What a second open() still knows of the first has therefore come from the disk.
    const desktop = createMemoryDesktop();
    const channels = createChannelStore({ path: layout.channelsPath, secrets });
    const account = createAccount({
      address: service.url,
      http,
      layout,
      secrets,
      productVersion: "1.0",
      channels,
      deviceIdentity: async () => ({ deviceId: "this-one", deviceName: "书房", registeredAt: 1 }),
      changed: () => {},
      channelsChanged: () => {},
      modelsArrived: () => {},
    });
    account.registerHandlers(desktop.messages);
    end.push(account.close);
    const { page } = await desktop.windows.open({ address: "app:///index.html" });
    // isAnotherOrder matters to the recharge test alone: it asks for a new order although an equal
    // one is still open.
    const ask = (method: AccountPageRequest["method"], path: string, body?: unknown, isAnotherOrder = false) =>
      page.call("auth:request", { method, path, body, isAnotherOrder });
    const signIn = () => page.call("auth:login", { email: "li@team.test", password: "secret-1" });
    // Asks for a sync before every try, because waitFor repeats the callback until check() stops
    // throwing. One sync might have begun before the service's list was changed.
    const synced = (check: () => void) =>
      vi.waitFor(() => {
        account.syncChannels();
        check();
      });
    return { account, channels, page, ask, signIn, synced };
  }
  onTestFinished(async () => {
    // Accounts close first, while their servers still answer and the root still exists; the
    // directory goes last of the files and servers.
    for (const each of end) await each();
    await Promise.all([http.close(), service.close(), models.close()]);
    rmSync(root, { recursive: true });
    vi.restoreAllMocks();
  });
  // Filters the requests recorded up to the moment of the call, so it has to be called again for a
  // later count. Any path that contains the part is counted.
  const heard = (part: string) => service.requests.filter(({ path }) => path.includes(part));
  return { service, models, http, layout, open, heard, said, keychain };
}

test("a token is renewed once for everybody who waits, and counts although the disk refuses it", async () => {
  const { service, layout, open, heard, keychain } = await start();
  // A token of one second is due for renewal when session() is asked below. The renewed one gets
  // two hours, so a second request to refresh could only come from callers that did not share the
  // first.
  service.lifetimeMs = 1000;
  const { account, signIn } = await open();
  await signIn();
  service.lifetimeMs = 2 * HOUR_MS;
  const stored = readFileSync(layout.accountTokensPath, "utf8");
  // The token file must not show the refresh token in plain text.
  expect(stored).not.toContain("refresh-");

  // Nothing can be written below the root any more.
  rmSync(layout.accountTokensPath);
  // A directory with something in it now stands where the token file belongs, so the file can
  // neither be written nor be moved into place.
  mkdirSync(join(layout.accountTokensPath, "in-the-way"), { recursive: true });
  const sessions = await Promise.all([account.session(), account.session(), account.session()]);
  expect(new Set(sessions.map((session) => session?.accessToken)).size).toBe(1);
  expect(heard("/auth/refresh")).toHaveLength(1);
  // The renewed session is served from memory, as the disk could not take it.
  expect(await account.session()).toEqual(sessions[0]);

  rmSync(layout.accountTokensPath, { recursive: true });
  // With the path free again, the renewed session has to reach the disk by the time close() is
  // done. The next start then finds it, and the count of refreshes stays at one.
  await account.session();
  await account.close();
  const next = await open();
  expect(await next.account.session()).toEqual(sessions[0]);
  expect(heard("/auth/refresh")).toHaveLength(1);

  // The first versions kept what the keychain had given them, byte for byte.
  const text = readFileSync(layout.accountTokensPath, "utf8");
  // The file is a mark, a colon and base64. Cutting after the first colon and decoding gives the
  // bare bytes of the keychain, which the next start must still be able to read.
  const bare = Buffer.from(text.slice(text.indexOf(":") + 1), "base64");
  expect(keychain.decrypt(bare)).toContain("refresh-");
  writeFileSync(layout.accountTokensPath, bare);
  await next.account.close();
  expect(await (await open()).account.session()).toEqual(sessions[0]);
  // The bare form is not kept: the file carries the mark again afterwards.
  expect(readFileSync(layout.accountTokensPath, "utf8")).toMatch(/^riziross1:/);
});

// Minus two is a service whose clock is behind. Its expiry times are in its own time, so a plain
// comparison with the local clock would be two hours off in either direction, and could renew too
// early or trust a token too long.
test.each([-2, 2])("a service whose clock is %i hours ahead gives sessions that last", async (hours) => {
  const { service, open, heard } = await start();
  service.clockAheadMs = hours * HOUR_MS;
  const { account, page, signIn } = await open();
  await signIn();
  expect(await page.call("auth:get-auth-status")).toMatchObject({ isLoggedIn: true });
  await account.session();
  expect(heard("/auth/refresh")).toEqual([]);
});

test("a session that cannot be renewed is not lost, and nobody is asked to sign in again", async () => {
  const { service, http, open } = await start();
  // Short enough for the token to run out while the test waits.
  service.lifetimeMs = 300;
  const { account, channels, page, ask, signIn } = await open();
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  // Without a times field the lie holds until it is cleared, so each renewal fails with a 500.
  // That is a failure of the service and no refusal of the member.
  service.lies.set("/auth/refresh", { status: 500, body: {} });
  await vi.waitFor(async () => expect(await page.call("auth:get-auth-status")).toMatchObject({ isLoggedIn: false }));
  // Not logged in for now, yet the member is still known: the session has been kept for a later
  // renewal.
  expect(await page.call("auth:get-auth-status")).toMatchObject({ teamEmail: "li@team.test" });
  await expect(ask("GET", "/v1/account/credits")).rejects.toThrow("无法连接团队服务器");
  const route = account.routeOf("team-claude", "root")!;
  // A route answers with a status instead of throwing, so whoever sends a model request gets a 503
  // like any other response.
  expect((await route.through(http).send({ url: "/v1/messages" })).status).toBe(503);
  service.lies.clear();
  service.lifetimeMs = HOUR_MS;
  // Whoever has asked meanwhile believes that nobody is signed in.
  const told = vi.fn();
  account.follow(told);
  expect(await ask("GET", "/v1/account/credits")).toMatchObject({ ok: true });
  // The recovery is told once. Without it, a page that has seen isLoggedIn as false would go on
  // showing that.
  expect(told).toHaveBeenCalledTimes(1);
});

test("a machine that is signed out from afar keeps none of the team's models and keys", async () => {
  const { service, layout, open } = await start();
  const { account, channels, page, ask, signIn, synced } = await open();
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  service.channels[0] = { ...service.channels[0], name: "团队 Claude 2" };
  // One token is renewed, and the question asked again.
  service.revoke("access");
  // Only access tokens were revoked, so the refresh token still brings a new one. The changed name
  // proves that the sync got through after the first refusal.
  await synced(() => expect(channels.list()).toMatchObject([{ name: "团队 Claude 2" }]));
  // The copy made before a sync holds team channels too, so it is checked here and must be gone
  // after the sign-out below.
  expect(existsSync(layout.channelsBeforeSyncPath)).toBe(true);

  service.revoke("all");
  // Null means that nobody is signed in. A service that merely cannot be reached makes the same
  // request reject, as in the test before.
  expect(await ask("GET", "/v1/account/credits")).toBeNull();
  expect([account.isSignedIn(), channels.list(), existsSync(layout.channelsBeforeSyncPath)]).toEqual([
    false,
    [],
    false,
  ]);
  // wasRefused sets this apart from a person who has signed out on their own.
  expect(await page.call("auth:get-auth-status")).toMatchObject({ isLoggedIn: false, wasRefused: true });
});

test("the next member does not pay for a turn of the one before", async () => {
  const { service, http, open, heard } = await start();
  service.addMember("wang@team.test", "secret-2");
  const { account, channels, page, signIn } = await open();
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  // The route is taken while the first member is signed in and used after the second has come, as
  // a turn that is still running would do.
  const { through } = account.routeOf("team-claude", "root")!;
  await page.call("auth:logout");
  await page.call("auth:login", { email: "wang@team.test", password: "secret-2" });
  expect((await through(http).send({ url: "/v1/messages", method: "POST", body: "{}" })).status).toBe(401);
  // The 401 is made on this side: no request reached the proxy, so neither member is charged.
  expect(heard("/v1/proxy")).toEqual([]);
});

test("a renewal that belongs to another member is none", async () => {
  const { service, open } = await start();
  const { account, page, signIn } = await open();
  await signIn();
  const before = await account.session();
  // The answer is well formed and unexpired; only its userId differs from that of the member who
  // is signed in.
  const body = { accessToken: "of-another", expiresAt: Date.now() + HOUR_MS, userId: "another" };
  service.lies.set("/auth/refresh", { status: 200, body });
  await page.call("channel:get-account-capabilities", true);
  expect(await account.session()).toEqual(before);
});

test("a sign-in holds although the session before it is refused meanwhile", async () => {
  const { service, open } = await start();
  const { account, page, signIn } = await open();
  await signIn();
  service.revoke("all");
  // The delay lets the two requests overlap: the refusal of the old session arrives while the new
  // sign-in is under way, and must not clear what the sign-in brings.
  service.delayMs = 50;
  const renewal = account.recoverSession((await account.session())!);
  const login = signIn();
  expect(await renewal).toBeUndefined();
  expect(await login).toMatchObject({ success: true });
  expect(await page.call("auth:get-auth-status")).toMatchObject({ isLoggedIn: true });
});

test("a session of a month is not renewed at once", async () => {
  const { service, open, heard } = await start();
  // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 that a Node timer can hold. A timer
  // set to such a delay fires after 1 ms, which would renew at once.
  service.lifetimeMs = 30 * 24 * HOUR_MS;
  const { account, signIn } = await open();
  await signIn();
  // Long enough for a timer that overflowed to fire and its request to be recorded.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(heard("/auth/refresh")).toEqual([]);
  expect(account.isSignedIn()).toBe(true);
});

test("what comes after somebody has signed out brings nothing back", async () => {
  const { service, open, heard } = await start();
  const { account, channels, page, ask, signIn } = await open();
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  // Keeps the sync, the renewal and the credits request open while the person signs out.
  service.delayMs = 100;
  account.syncChannels();
  const late = [account.recoverSession((await account.session())!), ask("GET", "/v1/account/credits")];
  // Signing out must fall in the middle of the renewal, so the test waits until the service has
  // the request.
  await vi.waitFor(() => expect(heard("/auth/refresh")).toHaveLength(1));
  const left = await page.call("auth:logout");
  expect(left).toEqual({ channelsCleared: true, channelsBackedUp: false });
  const [renewed, credits] = await Promise.all(late);
  // The late answers are dropped: no session, no credits, nobody signed in and no channels
  // restored.
  expect([renewed, credits, account.isSignedIn(), channels.list()]).toEqual([undefined, null, false, []]);

  const login = signIn();
  // The first login request is from the start of this test, so the second one in the record shows
  // that this sign-in is on its way.
  await vi.waitFor(() => expect(heard("/auth/login")).toHaveLength(2));
  await page.call("auth:logout");
  expect(await login).toEqual({ success: false, error: "登录已取消" });
  expect(account.isSignedIn()).toBe(false);
});

test("an order is placed once, also after a time-out and a restart", async () => {
  const { service, open } = await start();
  const { account, ask, signIn } = await open();
  await signIn();
  const order = { amountRmb: 50, payType: "wxpay" };
  const recharge = "/v1/account/credits/recharge";
  // One 504 leaves open whether the order was placed. Asking again must therefore lead to the same
  // order and not to a second one.
  service.lies.set(recharge, { status: 504, body: {}, times: 1 });
  expect(await ask("POST", recharge, order)).toMatchObject({ ok: false });
  // Two equal requests at the same time, as from a double click, share one answer.
  const [first, twin] = await Promise.all([ask("POST", recharge, order), ask("POST", recharge, order)]);
  expect(twin).toEqual(first);
  await account.close();

  const next = await open();
  // The order is remembered across the restart and handed back with isEarlierOrder, so the service
  // still counts one.
  expect(await next.ask("POST", recharge, order)).toEqual({ ...first, isEarlierOrder: true });
  expect(service.orders.size).toBe(1);
  // With isAnotherOrder the person insists on a second order, although the first is unpaid.
  expect(await next.ask("POST", recharge, order, true)).toMatchObject({ ok: true, isEarlierOrder: false });
  expect(service.orders.size).toBe(2);
  // The next one is another one.
  service.settleOrder("paid");
  // Once the open order is paid, the same amount and way of paying make a new order without
  // insisting.
  expect(await next.ask("POST", recharge, order)).toMatchObject({ ok: true, isEarlierOrder: false });
  expect(service.orders.size).toBe(3);
  // An order that the service has forgotten stands in nobody's way.
  service.orders.clear();
  expect(await next.ask("POST", recharge, order)).toMatchObject({ ok: true, isEarlierOrder: false });
});

// A 409 at login means too many devices only with the code device_limit; missing fields become 0
// and an empty list. A 200 without a complete session counts as no connection. At registration the
// service's own sentence wins over the general one.
test.each([
  ["login", 409, { code: "device_limit" }, { error: "已达设备上限", deviceLimit: { maxDevices: 0, devices: [] } }],
  ["login", 409, { code: "busy" }, { error: "服务器错误 (409)" }],
  ["login", 200, { accessToken: "only this" }, { error: "无法连接到团队服务器" }],
  ["register", 409, {}, { error: "该邮箱已注册" }],
  ["register", 409, { error: "团队已满" }, { error: "团队已满" }],
  ["register", 500, {}, { error: "服务器错误 (500)" }],
] as const)("%s that is answered with %i %j", async (deed, status, body, told) => {
  const { service, open } = await start();
  const { account, page } = await open();
  service.lies.set(`/auth/${deed}`, { status, body });
  const person = { email: "li@team.test", password: "secret-1", displayName: "李" };
  expect(await page.call(`auth:${deed}`, person)).toEqual({ success: false, ...told });
  expect(account.isSignedIn()).toBe(false);
});

// Besides plain paths and methods that are not allowed, these try detours: the second and the last
// resolve to /v1/account/channels once dots and %2F are read, and the third starts from a path
// under credits and carries another one in its query.
test.each([
  ["GET", "/v1/account/channels"],
  ["GET", "/v1/account/credits/../channels"],
  ["GET", "/v1/account/credits/usage?limit=30&next=/v1/account/channels"],
  ["POST", "/v1/auth/refresh"],
  ["DELETE", "/v1/account/api-keys/a%2F..%2F..%2Fchannels"],
] as const)("a page cannot send %s %s", async (method, path) => {
  const { open } = await start();
  const { ask, signIn } = await open();
  await signIn();
  // The request rejects instead of giving an answer that a page might take for one of the
  // service's.
  await expect(ask(method, path)).rejects.toThrow("页面不能发出这个请求");
});

test("the account's channels never cost one of the person's own, nor the file", async () => {
  const { service, open, said } = await start();
  const { channels, page, signIn, synced } = await open();
  const own = channels.create({
    name: "自己的",
    provider: "openai",
    baseUrl: "",
    apiKey: "sk-own",
    models: [],
    enabled: true,
  });
  const [team] = service.channels;
  // Three awkward entries: one takes the id of the person's own channel, one names an unknown
  // provider, and one lists a model twice and a number as a model. Only the last is taken over,
  // which makes three channels with the own one and team-claude.
  service.channels.push(
    { ...team, id: own.id },
    { ...team, id: "new", provider: "of-tomorrow" },
    { ...team, id: "odd", models: [{ id: "m" }, { id: "m" }, 7] },
  );
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(3));
  expect(channels.find(own.id)).toEqual(own);
  // The duplicate and the 7 are dropped, and the missing name is filled in from the id.
  expect(channels.find("odd")!.models).toEqual([{ id: "m", name: "m", enabled: true }]);

  // Switching a team channel off is the person's choice and has to survive the next sync.
  channels.update("team-claude", { enabled: false });
  // Leaves only team-claude at the service, so "odd" has to disappear while the person's own
  // channel stays.
  service.channels.length = 1;
  await synced(() =>
    expect(channels.list().map(({ id, enabled }) => [id, enabled])).toEqual([
      [own.id, true],
      ["team-claude", false],
    ]),
  );
  service.channels.length = 0;
  // An empty list changes nothing that could be waited for, so the log line is the sign that the
  // sync has run.
  await synced(() => expect(said).toContain("[渠道管理] 服务端返回空渠道列表，跳过同步以保留现有渠道"));
  expect(channels.list()).toHaveLength(2);
  // Searches the whole log and what the page is told for tokens and for keys, the person's own
  // included.
  expect(JSON.stringify([said, await page.call("auth:get-team-auth")])).not.toMatch(/access-|refresh-|sk-/);
});

test("a model that its provider refuses is asked through the account, once that says so", async () => {
  const { service, models, http, open } = await start();
  const { account, channels, signIn } = await open();
  // With directDataPlane the request goes straight to the channel's baseUrl, which here refuses
  // the key.
  const direct = { ...service.channels[0], directDataPlane: true, baseUrl: `${models.url}/refuse-key` };
  service.channels[0] = direct;
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  // Takes the route anew for each request, as it depends on how the channel stands at that moment.
  const ask = () =>
    account
      .routeOf("team-claude", "root")!
      .through(http)
      .send({
        url: `${models.url}/v1/messages`,
        method: "POST",
        headers: { "x-api-key": "sk-for-nobody", "anthropic-version": "2023-06-01" },
        body: JSON.stringify({ model: "riziro-small", messages: [{ role: "user", content: "你好" }] }),
      });
  expect((await ask()).status).toBe(401);
  // The test asks for no sync here. The refusal itself has to lead to the changed channel, after
  // which the account's proxy answers with 200.
  service.channels[0] = { ...direct, directDataPlane: false };
  expect((await ask()).status).toBe(200);
});

test("no token stands in an address", async () => {
  const { http, open, heard } = await start();
  const { account, channels, signIn } = await open();
  await signIn();
  await vi.waitFor(() => expect(channels.list()).toHaveLength(1));
  const { through, apiKey } = account.routeOf("team-claude", "root")!;
  // The key stands in the query, as this provider's clients send it, and here it is the route's
  // own apiKey.
  const url = `https://google.test/v1beta/models/riziro-small:streamGenerateContent?alt=sse&key=${apiKey}`;
  await through(http).send({ url, method: "POST", body: "{}" });
  // Host and key are gone, while the path and alt=sse arrive unchanged behind /v1/proxy.
  expect(heard("v1beta")[0]!.path).toBe("/v1/proxy/v1beta/models/riziro-small:streamGenerateContent?alt=sse");
});
