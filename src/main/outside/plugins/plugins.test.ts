/** Plugins as a window meets them, on a desktop of plain objects. */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createMemoryDesktop, type MemoryDesktop, type MemoryHiddenPage } from "@riziro/desktop/memory";
import type { HttpAnswer, HttpClient } from "@riziro/desktop/network";
import { createSecretBox } from "@riziro/storage/secrets";
import { PLUGIN_PROTOCOL } from "@riziro/shared/plugins";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import { strToU8, zipSync, type Zippable } from "fflate";
import { afterEach, beforeEach, expect, test, vi, type Mock } from "vitest";
import { createPlugins, type HostPorts, type Plugins } from ".";

/**
 * The id also names things on disk and in addresses: the folder below `plugins`, the data file
 * `${ID}.json`, and the host of `riziro-plugin:` addresses.
 */
const ID = "com.example.notes";
/**
 * `changes` are spread last and not merged deeply: a test that passes `permissions` or
 * `contributes` replaces that whole value, so `permissions: ["network.fetch"]` leaves no
 * `pluginStorage`.
 */
const manifest = (changes: object = {}) =>
  JSON.stringify({
    schemaVersion: 1,
    id: ID,
    name: "笔记",
    version: "1.0.0",
    permissions: ["pluginStorage", "context.read"],
    contributes: { pages: [{ id: "main", title: "主页", entry: "index.html" }] },
    ...changes,
  });
/**
 * The inline script lets the page test see a nonce put into it, the doctype shows what must stay
 * in front, and `a.js` is there to be tampered with or replaced.
 */
const notes = { "plugin.json": manifest(), "index.html": "<!doctype html><script>1</script>", "a.js": "1" };

/**
 * Made once outside `start`, so a test sets its own answers before it sends anything, and clears
 * the recorded calls before it counts them.
 */
const http = { send: vi.fn<HttpClient["send"]>() } as unknown as HttpClient & { send: Mock<HttpClient["send"]> };
let folder: string;
/**
 * `start` replaces the desktop, the plugins and the page, so helpers read these variables when
 * they are called and a test must not hold on to an earlier page.
 */
let desktop: MemoryDesktop;
let plugins: Plugins;
let page: Awaited<ReturnType<MemoryDesktop["windows"]["open"]>>["page"];
const at = (...path: string[]) => join(folder, ...path);

/**
 * Builds new objects over the same folder. A second call within a test is therefore a restart:
 * open views and whatever else was in memory are gone, what was written stays. A higher
 * `applicationVersion` makes it a restart after an update.
 */
async function start(applicationVersion = "1.0.0"): Promise<void> {
  desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address: "app://" });
  page = window.page;
  plugins = createPlugins({
    desktop,
    paths: {
      pluginsDir: at("plugins"),
      pluginsIndexPath: at("plugins.json"),
      pluginPermissionsPath: at("plugin-permissions.json"),
      pluginDataDir: at("plugin-data"),
      pluginCredentialsPath: at("plugin-credentials.json"),
      pluginRoutingPath: at("plugin-routing.json"),
      bridge: at("bridge.js"),
    },
    applicationVersion,
    secrets: createSecretBox({ ...desktop, installationSecretPath: at("key") }),
    http,
    host: {} as HostPorts,
    mainWindow: () => window,
    openLinksOf: () => {},
    // The reason why the tests below expect `dark` in the page and in its context.
    isDark: async () => true,
    // Any workspace id gets this name, so a question about workspace `w` shows `工作`.
    nameOfWorkspace: () => "工作",
  });
}

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), "riziro-plugins-"));
  // Stands for the bridge script; the page test looks for this text inside the opening script
  // element.
  writeFileSync(at("bridge.js"), "bridge()");
  await start();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/**
 * There is one archive per test folder: each call overwrites it, and a path returned earlier then
 * leads to the new content. The extension is in capitals, so installing must not depend on its
 * case.
 */
function zip(files: Record<string, string>, attributes = {}): string {
  const entries: Zippable = {};
  // The same attributes go to all entries, which is how one row below turns a whole package into
  // symbolic links.
  for (const [path, content] of Object.entries(files)) entries[path] = [strToU8(content), attributes];
  writeFileSync(at("plugin.ZIP"), zipSync(entries));
  return at("plugin.ZIP");
}
/**
 * Adds and overwrites, but removes nothing: files of an earlier call stay in the same place. A
 * package that should start empty needs a `place` of its own.
 */
function put(files: Record<string, string>, place = "source"): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(at(place, path)), { recursive: true });
    writeFileSync(at(place, path), content);
  }
  return at(place);
}
/**
 * The path has to come out of the file dialog first, since `plugin:install` refuses one that
 * nobody picked. The answer is queued before the call that opens the dialog. Folders take the same
 * way as archives here.
 */
async function install(path: string, replace = false) {
  desktop.dialogs.answerNext("openFiles", [path]);
  await page.call("plugin:select-package", "zip");
  return page.call("plugin:install", path, replace);
}
/**
 * Queues one answer, for the button at index 1, which allows. That suits a question that fits into
 * one box; a longer one needs an answer for each box.
 */
async function allow(): Promise<boolean> {
  desktop.dialogs.answerNext("showMessage", 1);
  return page.call("plugin:authorize", ID);
}
/**
 * Tests install one plugin at a time, so the first entry is the one meant; it is undefined when no
 * readable plugin is there.
 */
const listed = async () => (await page.call("plugin:list"))[0];
test("all that a plugin asks for is read before anything is allowed, however long the list is", async () => {
  const origins = Array.from({ length: 20 }, (_, place) => `https://${place}.example.com`);
  const permissions = ["network.fetch"];
  await install(zip({ ...notes, "plugin.json": manifest({ permissions, network: { origins } }) }));
  const asked = vi.spyOn(desktop.dialogs, "showMessage");
  // The person turns to the second box and refuses there: having confirmed the first grants
  // nothing.
  asked.mockResolvedValueOnce(1).mockResolvedValueOnce(0);
  expect(await page.call("plugin:authorize", ID)).toBe(false);
  asked.mockClear().mockResolvedValue(1);
  expect(await page.call("plugin:authorize", ID)).toBe(true);
  const boxes = asked.mock.calls.map(([box]) => box);
  // With two boxes, the first only leads on, and permission hangs on the last one.
  expect(boxes.map(({ buttons }) => buttons?.[1])).toEqual(["看下一页", "允许"]);
  const text = boxes.map((box) => box.text).join("\n");
  // Collects the origins that were not shown. Each must fill its line up to the break, except the
  // last, which may end the text without one.
  expect(origins.filter((origin) => !text.includes(`• 网络：${origin}\n`) && !text.endsWith(origin))).toEqual([]);
  expect(Math.max(...boxes.map((box) => box.text.length))).toBeLessThan(1200);
});

/**
 * The page load is the same `"load"` each time. With another value, opening a view would end the
 * earlier views in this window, as after a reload.
 */
const open = () => page.call("plugin:open-view", ID, "main", { kind: "tab" }, "load");

test("a package is installed, asked about when it is there, replaced and removed; its data stays", async () => {
  // Puts the package one folder down, as archives of a folder have it. The `__MACOSX` entry beside
  // it must not hide that there is a single root.
  const wrapped = Object.fromEntries(Object.entries(notes).map(([path, content]) => [`folder/${path}`, content]));
  const archive = zip({ ...wrapped, "__MACOSX/folder/._a.js": "" });
  expect(await install(archive)).toMatchObject({ ok: true, status: "installed", message: "已安装插件「笔记」" });
  expect(await install(archive)).toMatchObject({ ok: false, status: "conflict" });

  // Nothing was authorized yet: for its own storage it is enough that the manifest declares
  // `pluginStorage`.
  const { id } = await open();
  // Answers only once the record is on the disk, so the restart below can rely on it.
  await page.call("plugin:page-request", id, "plugin-host:storage-set", ["text", { a: [1] }]);
  expect(await install(put({ ...notes, "plugin.json": manifest({ version: "1.1.0" }) }), true)).toMatchObject({
    status: "updated",
    plugin: { manifest: { version: "1.1.0" } },
  });
  // Replacing the package ends the view that showed the old one, and its window is told exactly
  // once.
  expect(page.received("plugin:view-ended")).toEqual([[id]]);
  // No working folder of the installation is left beside the plugin.
  expect(readdirSync(at("plugins"))).toEqual([ID]);

  // The storage now opens the file anew, so the value read next comes from the disk and not from
  // the map that took it.
  await start();
  const later = await open();
  expect(await page.call("plugin:page-request", later.id, "plugin-host:storage-get", ["text"])).toEqual({ a: [1] });
  expect(await page.call("plugin:remove", ID)).toMatchObject({ ok: true, status: "removed" });
  expect([readdirSync(at("plugins")), await listed()]).toEqual([[], undefined]);
  // Removing the plugin leaves its record as it was, each value as the JSON text it was stored
  // with.
  expect(readFileSync(at("plugin-data", `${ID}.json`), "utf8")).toBe(`{"text":{"a":[1]}}`);
});

test("another computer's plugins come with their data and places, and are asked about", async () => {
  put(notes, `packed/${ID}`);
  put({ "plugin.json": "{}" }, "packed/com.example.broken");
  // The second record is empty, which alone is enough for the merge to pass over it, so one data
  // file arrives.
  put({ [`${ID}.json`]: `{"text":"我的"}`, "no-plugin.json": "{}" }, "packed-data");
  const entry = { enabled: false, installedAt: 1, updatedAt: 2, pagePlacements: { main: "hidden" } };
  const index = { schemaVersion: 1, plugins: { [ID]: entry } };
  const warnings: string[] = [];
  expect(await plugins.merge(at("packed"), index, (text) => warnings.push(text))).toBe(true);
  expect(warnings).toEqual([expect.stringContaining("插件 com.example.broken 没有导入")]);
  // The switch, times and placements come from the index, but no rights do: the person is asked as
  // for a new plugin.
  expect(await listed()).toMatchObject({ ...entry, asks: "new" });
  // The elements are evaluated in order, so the folder is read after the data has been merged.
  expect([await plugins.mergeData(at("packed-data")), readdirSync(at("plugin-data"))]).toEqual([true, [`${ID}.json`]]);
  // A second merge changes nothing: the plugin is there, and its storage already holds a key.
  expect([await plugins.merge(at("packed"), index, () => {}), await plugins.mergeData(at("packed-data"))]).toEqual([
    false,
    false,
  ]);
  // Without its manifest the installed folder no longer counts as the plugin, so the merge brings
  // it in again.
  rmSync(at("plugins", ID, "plugin.json"));
  expect(await plugins.merge(at("packed"), index, () => {})).toBe(true);
  expect(await listed()).toMatchObject({ asks: "new" });
});

test("a page has a small window of its own, which goes with the plugin's rights", async () => {
  const pages = [{ id: "main", title: "主页", entry: "index.html", placements: ["tab", "floating"] }];
  const floating = { permissions: ["window.floating"], contributes: { pages } };
  await install(put({ ...notes, "plugin.json": manifest(floating) }));
  await allow();
  const { id } = await open();
  // Each call gets a fresh request id. Refusals come back as an `error` in the answer, not as a
  // rejected promise, so the tests below match on the value.
  const ask = (operation: string, payload?: unknown) =>
    page.call("plugin:page-request", id, "plugin-host:call", [
      { protocol: PLUGIN_PROTOCOL, requestId: randomUUID(), operation: `window.floating.${operation}`, payload },
    ]);
  expect(await ask("get-bounds")).toEqual({ ok: true, value: null });
  expect(await ask("set-bounds", { x: 1 })).toMatchObject({ error: { message: "悬浮窗口尚未打开" } });
  const corner = { x: 1576, y: 776, width: 320, height: 240 };
  expect(await ask("open")).toEqual({ ok: true, value: { visible: true, bounds: corner } });
  // 9999 is drawn back to 1600, where a width of 320 ends at 1920. The opening place, 1576, thus
  // keeps 24 from that edge.
  expect(await ask("set-bounds", { x: 9999 })).toEqual({ ok: true, value: { ...corner, x: 1600 } });
  expect(await ask("set-bounds", { width: 500 })).toMatchObject({
    error: { message: "悬浮窗口只允许设置位置（x/y）" },
  });
  expect(await ask("set-ignore-mouse-events", { ignore: "yes" })).toMatchObject({ ok: false });
  await page.call("plugin:revoke", ID);
  // Waits, so that the test does not depend on the window being closed by the time `revoke`
  // answers. The one that remains is the main window.
  await vi.waitFor(() => expect(desktop.windows.all()).toHaveLength(1));
});

test("nobody but a person decides what is installed", async () => {
  // The folder exists, but no dialog gave its path, and the refusal reads as if nothing were
  // there.
  expect(await page.call("plugin:install", put(notes), false)).toMatchObject({ message: "插件包路径不存在" });
});

// `A.js` differs from `a.js` only in case, and `a.js/b.js` would need a file to be a folder. For
// the links, `os: 3` means Unix, whose file mode stands in the upper 16 bits of the attributes;
// `0o120000` in it marks a symbolic link. The 21 MB of one letter pack very small, so it is the
// unpacked size that counts.
test.each<[files: Record<string, string>, message: string, attributes?: object]>([
  [{ ...notes, "../out.txt": "" }, "ZIP 包含非法路径"],
  [{ ...notes, "A.js": "" }, "ZIP 包含重复路径"],
  [{ ...notes, "a.js/b.js": "" }, "ZIP 包含文件与目录路径冲突"],
  [notes, "ZIP 包含符号链接", { os: 3, attrs: 0o120777 << 16 }],
  [{ "index.html": "" }, "插件包根目录必须包含 plugin.json"],
  [{ "plugin.json": manifest() }, "页面入口不存在或不安全：index.html"],
  [{ ...notes, "large.bin": "x".repeat(21 * 1024 * 1024) }, "ZIP 中存在超大文件"],
])("refuses an archive and leaves nothing behind (%#)", async (files, message, attributes) => {
  expect(await install(zip(files, attributes))).toMatchObject({ ok: false, message: `安装失败：${message}` });
  // An archive may be refused before the plugins folder is even made; a missing folder and an
  // empty one both count as nothing left.
  expect(existsSync(at("plugins")) ? readdirSync(at("plugins")) : []).toEqual([]);
});

test("a grant is what the person saw, of the package they saw", async () => {
  await install(put(notes));
  expect(await listed()).toMatchObject({ asks: "new", grantedPermissions: [] });
  // No answer was queued for this question, and a question without consent grants nothing.
  expect(await page.call("plugin:authorize", ID)).toBe(false);
  expect(await allow()).toBe(true);
  expect(desktop.dialogs.asked("showMessage")[0]!.text).toContain("• 读取打开它的对话");
  expect(await listed()).not.toHaveProperty("asks");

  const scoped = { workspaceScopes: [{ workspaceId: "w", prefixes: ["notes"] }] };
  await install(put({ ...notes, "plugin.json": manifest(scoped) }, "more"), true);
  // The rights granted before stay in force while the person is asked about the added workspace.
  expect(await listed()).toMatchObject({ asks: "more", grantedPermissions: ["pluginStorage", "context.read"] });
  await allow();
  expect(desktop.dialogs.asked("showMessage").at(-1)!.text).toContain("• 工作区：工作（notes）");

  // Somebody writes into the installed plugin.
  writeFileSync(at("plugins", ID, "a.js"), "evil()");
  // The plugin is still installed, but its files no longer match what was allowed, so none is
  // served until the person agrees again.
  expect((await desktop.schemes.load(`riziro-plugin://${ID}/a.js`)).status).toBe(404);
  expect(await listed()).toMatchObject({ asks: "changed", grantedPermissions: [] });
  await allow();
  await page.call("plugin:revoke", ID);
  // `revoked` tells this state from that of a plugin just installed, which is also asked about as
  // new.
  expect(await listed()).toMatchObject({ asks: "new", revoked: true });
});

test("a plugin that a new version of the program cannot read keeps secrets and rights for its own next version", async () => {
  // The number is both the plugin's version and the program version it demands, so each package
  // fits one `start`. `reaching` is declared further down, which works because test bodies run
  // after the module has been evaluated.
  const version = (number: string) => ({
    ...notes,
    "plugin.json": manifest({ ...reaching, version: number, engines: { riziro: number } }),
  });
  await install(put(version("1.0.0")));
  await allow();
  await page.call("plugin:set-credential", ID, "key", "秘密");
  await start("2.0.0");
  expect(await listed()).toBeUndefined();
  const reason = "插件不支持当前 Riziro 版本 2.0.0（要求 1.0.0）";
  expect(await page.call("plugin:list-unreadable")).toEqual([{ id: ID, reason }]);
  // A plugin that cannot be read still holds its id, so putting another in its place needs
  // `replace`.
  expect(await install(put(version("2.0.0")))).toMatchObject({ status: "conflict" });
  expect(await install(at("source"), true)).toMatchObject({ status: "updated" });
  expect(await listed()).toMatchObject({ enabled: true, enteredCredentials: ["key"] });
  // The new version asks for the same as the old one, so rights and secret carry over without a
  // question.
  expect(await listed()).not.toHaveProperty("asks");
  expect(await page.call("plugin:list-unreadable")).toEqual([]);

  rmSync(at("plugins", ID, "plugin.json"));
  expect(await listed()).toBeUndefined();
  expect(await page.call("plugin:list-unreadable")).toMatchObject([{ id: ID }]);
  const next = put({ ...version("2.0.0"), "a.js": "2" }, "next");
  expect(await install(next)).toMatchObject({ status: "conflict" });
  expect(await install(next, true)).toMatchObject({ status: "updated" });
  // Here the folder had lost its manifest. The entered credential survives, but the person is
  // asked about the package as a changed one.
  expect(await listed()).toMatchObject({ enabled: true, enteredCredentials: ["key"], asks: "changed" });

  await start("3.0.0");
  expect(await page.call("plugin:remove", ID)).toMatchObject({ status: "removed" });
  expect([await page.call("plugin:list-unreadable"), existsSync(at("plugins", ID))]).toEqual([[], false]);
  expect(await page.call("plugin:remove", ID)).toMatchObject({ ok: false, message: "插件不存在" });
});

test("a page gets its files with a policy, and only its own window speaks for it", async () => {
  await install(put(notes));
  const { id, address } = await open();
  const { headers, body } = await desktop.schemes.load(address);
  // The nonce is new with each load, so header and body have to come from the same response.
  const [, nonce] = /'nonce-([^']+)'/.exec(headers!["content-security-policy"]!)!;
  expect(body).toMatch(
    /^<!doctype html><script nonce="[^"]+" data-theme="dark" data-locale="zh-CN">bridge\(\)<\/script>/,
  );
  // The page's own script carries the nonce of the header too, without quotes, unlike the opening
  // script in front of it.
  expect(body).toContain(`<script nonce=${nonce}>1</script>`);

  const context = await page.call("plugin:page-request", id, "plugin-host:get-context", []);
  expect(context).toMatchObject({ plugin: { id: ID }, pageId: "main", surface: "tab", theme: "dark" });
  const request = { protocol: PLUGIN_PROTOCOL, requestId: "a", operation: "requests.cancel", payload: "b" };
  expect(await page.call("plugin:page-request", id, "plugin-host:call", [request])).toMatchObject({ ok: false });
  const other = (await desktop.windows.open({ address: "app://" })).page;
  // The id is right but the window is not: a view is found only for the page that holds its frame.
  await expect(other.call("plugin:page-request", id, "plugin-host:get-context", [])).rejects.toThrow("插件页面已关闭");
  // `toString` exists on plain objects by inheritance, so a bare lookup in the request table would
  // find it.
  await expect(page.call("plugin:page-request", id, "toString", [])).rejects.toThrow("未知的插件宿主请求");

  await page.call("plugin:set-enabled", ID, false);
  await expect(open()).rejects.toThrow("插件不存在或未启用");
  // Whether the plugin is enabled is looked up with each request, so an address handed out earlier
  // stops working at once.
  expect((await desktop.schemes.load(address)).status).toBe(404);
});

// `__proto__` and `.a` fail at their first character, which must be a letter or digit.
// `constructor` fits the pattern and is refused by name, and 1 is no string.
test.each([["__proto__"], [".a"], ["constructor"], [1]])("%j is no key of a plugin's storage", async (key) => {
  await install(put(notes));
  const { id } = await open();
  const stored = page.call("plugin:page-request", id, "plugin-host:storage-set", [key, 1]);
  await expect(stored).rejects.toThrow("插件存储 key 非法");
});

const site = "https://api.example.com";
const reaching = {
  permissions: ["network.fetch"],
  network: { origins: [site], credentials: [{ id: "key", title: "钥匙", origin: site, header: "X-API-Key" }] },
};
/**
 * The body is a generator and can be read once, so the mocks below build a new answer for each
 * call. `set-cookie` is there to see that the plugin does not get it.
 */
const answerOf = (status: number, ...pieces: string[]) =>
  ({
    status,
    headers: { etag: "1", "set-cookie": "a" },
    body: (async function* () {
      for (const piece of pieces) yield Buffer.from(piece);
    })(),
  }) as unknown as HttpAnswer;

test("a plugin asks the sites that it was allowed, with a secret that it never sees", async () => {
  await install(put({ ...notes, "plugin.json": manifest(reaching) }));
  await allow();
  const { id } = await open();
  let count = 0;
  // `request` is spread last, so a row can replace the address. Gives the value, or else the first
  // problem in the details, or else the message, so successes and refusals compare in one line.
  async function fetch(request: object): Promise<unknown> {
    const requestId = `r${++count}`;
    const payload = { requestId, url: `${site}/a`, ...request };
    const envelope = { protocol: PLUGIN_PROTOCOL, requestId, operation: "network.fetch", payload };
    const answer = await page.call("plugin:page-request", id, "plugin-host:call", [envelope]);
    const { value, error } = answer as {
      value?: unknown;
      error?: { message: string; details?: { problems: string[] } };
    };
    return value ?? error!.details?.problems[0] ?? error!.message;
  }
  // Written in lower case on purpose to clash with the `X-API-Key` of the manifest: header names
  // do not differ by case.
  const own = { Authorization: "Bearer own", "x-api-key": "own", Accept: "text/plain" };
  expect(await fetch({ credentialId: "key" })).toBe("请在插件设置中配置服务凭据");
  // A line break in a header value would begin another header, so it is refused when the secret is
  // entered.
  await expect(page.call("plugin:set-credential", ID, "key", "a\nb")).rejects.toThrow("凭据格式非法");
  await page.call("plugin:set-credential", ID, "key", "秘密");
  expect(await listed()).toMatchObject({ enteredCredentials: ["key"] });
  expect(readFileSync(at("plugin-credentials.json"), "utf8")).not.toContain("秘密");

  http.send.mockImplementation(async () => answerOf(404, "没", "有"));
  // A 404 is an answer like others and no error. The two pieces of the body arrive as one text.
  expect(await fetch({ credentialId: "key", headers: own })).toEqual({
    status: 404,
    headers: { etag: "1" },
    body: "没有",
  });
  const sent = { url: `${site}/a`, staysOutside: true, headers: { Accept: "text/plain", "X-API-Key": "秘密" } };
  expect(http.send.mock.lastCall![0]).toMatchObject(sent);
  await fetch({ headers: own });
  // Without a `credentialId` the plugin's own headers go out unchanged and the stored secret stays
  // out of it.
  expect(http.send.mock.lastCall![0].headers).toEqual(own);

  // Forgets the requests above, so that the check after the loop speaks for the refused ones
  // alone.
  http.send.mockClear();
  for (const [request, refusal] of [
    [{ url: "http://api.example.com" }, "插件仅支持不含凭据的 HTTPS 地址"],
    [{ url: "https://a:b@api.example.com" }, "插件仅支持不含凭据的 HTTPS 地址"],
    [{ url: "https://api.example.com:8443" }, "插件未获准访问该网络地址：https://api.example.com:8443"],
    [{ headers: { Cookie: "a" } }, "请求头包含不支持的字段"],
    [{ headers: { "Proxy-Authorization": "a" } }, "请求头包含不支持的字段"],
    [{ method: "DELETE" }, expect.stringContaining("method")],
  ] as const) {
    expect(await fetch(request)).toEqual(refusal);
  }
  expect(http.send).not.toHaveBeenCalled();
  http.send.mockImplementation(async () => answerOf(302));
  expect(await fetch({})).toBe("插件网络请求不自动跟随重定向");
  // Three pieces of 1 MB: each is below the limit, and only their sum is over it.
  http.send.mockImplementation(async () => answerOf(200, ...Array<string>(3).fill("x".repeat(1024 * 1024))));
  expect(await fetch({})).toBe("网络响应超过 2 MB");

  // Another version wants to send it elsewhere.
  const [credential] = reaching.network.credentials;
  // Only the title differs, while site and header stay the same; even so, the secret entered for
  // the old declaration no longer counts.
  const changed = { ...reaching, network: { ...reaching.network, credentials: [{ ...credential, title: "新" }] } };
  await install(put({ ...notes, "plugin.json": manifest(changed) }, "next"), true);
  expect(await listed()).toMatchObject({ enteredCredentials: [] });
});

test("a tool's answer comes from the page that runs it, in time and in size", async () => {
  const pages = [{ id: "main", title: "主页", entry: "index.html" }];
  const tools = ["long", "waits", "mute"].map((id) => ({
    id,
    title: id,
    description: id,
    pageId: "main",
    parameters: {},
  }));
  await install(
    put({ ...notes, "plugin.json": manifest({ permissions: ["agent.tools"], contributes: { pages, tools } }) }),
  );
  await allow();
  // A visible tab of the same plugin, which will try to answer calls that were made to the unseen
  // page.
  const { id: foreign } = await open();
  // Also serves as a signal: each refusal shows that a call of `waits` has reached the page, so
  // the test can go on without guessing at times.
  const refused: unknown[] = [];
  let load: () => Promise<void>;
  // Plays the script of the unseen page. Opening the view is what resolves `firstIn`, for which
  // the host waits before it uses the page.
  async function play({ page: hidden }: MemoryHiddenPage): Promise<void> {
    const { id } = await hidden.call("plugin:open-view", ID, "main", { kind: "tool" }, "load");
    // Run a second time, this is a reload: the repeated `begin` ends what the document before it
    // was asked, and the tools are registered anew. `mute` is left out both times.
    load = async () => {
      await hidden.call("plugin:page-request", id, "plugin-host:begin", []);
      for (const tool of ["long", "waits"])
        await hidden.call("plugin:page-request", id, "plugin-host:tool-register", [tool]);
    };
    hidden.on("plugin:page-push", (_, name, [call]) => {
      if (name !== "plugin-host:tool-call") return;
      const { callId, toolId } = call as { callId: string; toolId: string };
      // One character more than a million, before the quotes of JSON are added.
      const result = ["plugin-host:tool-result", [callId, "x".repeat(1_000_001)]] as const;
      if (toolId === "long") void hidden.call("plugin:page-request", id, ...result);
      else void page.call("plugin:page-request", foreign, ...result).catch((error: unknown) => refused.push(error));
    });
    await load();
  }
  // Has to be in place before a tool is run, or nobody would open a view in the unseen page.
  desktop.hiddenPages.onOpened((opened) => void play(opened));

  const policy = {} as AgentPresetPolicy;
  const offered = await plugins.toolsFor({ policy });
  expect(await plugins.toolsFor({ policy: { ...policy, allowedMcpServerNames: ["other"] } })).toEqual([]);
  const stop = new AbortController();
  // Failures of a tool come back as text for the model and are not thrown, so the tests compare
  // strings.
  const run = async (name: string, signal = new AbortController().signal) => {
    const { content } = await offered.find((tool) => tool.name === name)!.run({}, { toolUseId: name, signal });
    return content[0]!.type === "text" && content[0]!.text;
  };
  expect(await run("long")).toBe("插件工具结果必须为 1 MB 以内的 JSON");
  const stopped = run("waits", stop.signal);
  // Only now is the call known to be pending in the page; an earlier stop would test something
  // else.
  await vi.waitUntil(() => refused.length > 0);
  expect(String(refused)).toContain("工具结果来源不匹配");
  stop.abort();
  expect(await stopped).toBe("插件请求已取消");

  const lost = run("waits");
  await vi.waitUntil(() => refused.length > 1);
  await load!();
  // The reload ended the call, not the view, so the next `waits` runs in the same page.
  expect(await lost).toBe("插件请求已取消（插件页面已关闭）");

  // Its tool was not registered, so this call is still open when the plugin is switched off,
  // together with one that the page did receive.
  const unregistered = run("mute");
  const left = run("waits");
  await vi.waitUntil(() => refused.length > 2);
  await page.call("plugin:set-enabled", ID, false);
  expect([await unregistered, await left]).toEqual(Array(2).fill("插件请求已取消（插件页面已关闭）"));
  // Switching the plugin off also closes the unseen page, which would otherwise stay open for
  // further calls.
  expect(desktop.hiddenPages.all()).toEqual([]);
  expect(await plugins.toolsFor({ policy })).toEqual([]);
});
