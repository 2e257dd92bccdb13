/*
 * Exercises the proxy settings from a page's call to the request that leaves, using a local model
 * provider and a local proxy that asks for a login. Which way a request went is read from
 * `proxy.targets` and `provider.requests`, so a test can tell a proxied request from a direct one.
 * The parsing of exceptions and the detection on each platform are called directly, with made-up
 * answers of the system. Desktop, provider and proxy are started anew for each test.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ProxySettings } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { asElsewhere, startLoopbackProxy, type LoopbackProxy } from "../../../../../tools/loopback-proxy";
import { startModelProvider, type ModelProvider } from "../../../../../tools/model-provider";
import { startTestDesktop, type TestDesktop } from "../test-desktop";
import { isExcepted, readExceptions, SIMPLE_NAMES } from "./exceptions";
import { detectSystemProxy, type SystemProxyPorts } from "./system-proxy";

let desktop: TestDesktop;
let provider: ModelProvider;
let proxy: LoopbackProxy;
let path: string;
beforeEach(async () => {
  // Proxy variables of the machine that runs the tests would otherwise decide the outcome wherever
  // the system's proxy is followed.
  for (const name of ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy", "NO_PROXY", "no_proxy"])
    vi.stubEnv(name, "");
  desktop = await startTestDesktop();
  provider = await startModelProvider({ key: "sk-1" });
  proxy = await startLoopbackProxy({ login: "me:geheim" });
  // Tests use this path to plant contents that a page could not save, and to look at what was
  // written.
  path = join(desktop.root, "proxy-settings.json");
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await desktop.end();
  await provider.close();
  proxy.close();
});

/**
 * Each call sends all three fields, so `save({ enabled: false })` also clears the address, and
 * `save({ mode: "system" })` does too.
 */
const save = (settings: Partial<ProxySettings>) =>
  desktop.page.call("proxy:update-settings", { enabled: true, mode: "manual", manualUrl: "", ...settings });
const shown = () => desktop.page.call("proxy:get-settings");
const check = () => desktop.page.call("proxy:test");
/**
 * By default the provider is addressed through `asElsewhere`; tests that expect a direct
 * connection pass `provider.url` instead.
 */
const fetchModels = (url = asElsewhere(provider.url)) =>
  desktop.page.call("channel:fetch-models", {
    requestId: "r",
    provider: "openai",
    baseUrl: `${url}/v1`,
    apiKey: "sk-1",
  });

test("requests take the proxy that was typed; its password is stored encrypted and never shown", async () => {
  expect(await shown()).toEqual({ enabled: false, mode: "system", manualUrl: "", hasPassword: false });
  await save({ manualUrl: `me:geheim@${proxy.address}` });
  const settings = await shown();
  expect(settings).toEqual({
    enabled: true,
    mode: "manual",
    manualUrl: `http://me@${proxy.address}`,
    hasPassword: true,
  });
  if (process.platform !== "win32") expect(statSync(path).mode & 0o777).toBe(0o600);

  // The shown address lacks the password. The next request gets past the proxy's login only if
  // this save kept the stored token.
  await desktop.page.call("proxy:update-settings", settings); // as it was shown
  expect((await fetchModels()).success).toBe(true);
  expect(proxy.targets).toEqual([new URL(asElsewhere(provider.url)).host]);
  expect((await check()).message).toMatch(/^代理 .* 有响应/);
  expect(desktop.everythingSaid()).not.toContain("geheim");

  // This text differs from the shown address, so it replaces the stored one, wrong password
  // included.
  await save({ manualUrl: `http://me:other@${proxy.address}` });
  expect(await fetchModels()).toMatchObject({ message: "拉取模型失败：代理要求登录，请检查它的用户名和密码" });
  await save({ enabled: false });
  expect((await fetchModels(provider.url)).success).toBe(true);
  // Still the one target from before: neither the refused login nor the direct request added
  // another.
  expect(proxy.targets).toHaveLength(1);
});

test("an open password of an earlier version is encrypted", async () => {
  const settings = { enabled: true, mode: "manual", manualUrl: `http://me:geheim@${proxy.address}` };
  // Written past the page, since `update` would have encrypted it. The first request makes
  // `read()` do that, and the login must still work afterwards.
  writeFileSync(path, JSON.stringify(settings));
  expect((await fetchModels()).success).toBe(true);
  expect(desktop.everythingSaid()).not.toContain("geheim");
});

test("nothing goes around a proxy that cannot be used or found out", async () => {
  // Blanks are trimmed away, and a manual proxy that is switched on needs an address.
  await expect(save({ manualUrl: " " })).rejects.toThrow("请填写代理地址");
  await expect(save({ manualUrl: "ftp://x" })).rejects.toThrow("请填写完整的地址");
  // Well-formed, so it can be saved; the failure comes only on connecting, which relies on nothing
  // listening at port 9.
  await save({ manualUrl: "127.0.0.1:9" });
  expect((await fetchModels()).message).toMatch(/^拉取模型失败：代理 127\.0\.0\.1:9 拒绝连接/);
  expect(await check()).toEqual({ success: false, message: "无法连接代理 127.0.0.1:9，请确认它已启动" });

  writeFileSync(path, "{torn");
  expect((await fetchModels()).message).toMatch(/^拉取模型失败：代理设置无法读取，为避免绕过代理已停止联网/);
  await expect(shown()).rejects.toThrow(`移走 ${path}`);
  // `update` reads the old settings first, so a damaged file stops the save and stays as it was,
  // which the next line confirms.
  await expect(save({ manualUrl: "127.0.0.1:1" })).rejects.toThrow(`移走 ${path}`);
  expect(readFileSync(path, "utf8")).toBe("{torn");
  // Covers every attempt so far: a single entry would mean that a request had gone around the
  // proxy.
  expect(provider.requests).toEqual([]);

  // Switched on without an address, which only an earlier version could store.
  writeFileSync(path, '{"enabled":true,"mode":"manual"}');
  // With no address to use, `inForce` yields undefined and the request goes directly, hence the
  // plain `provider.url`.
  expect((await fetchModels(provider.url)).success).toBe(true);
});

test("with a channel the test goes all the way to its provider, without the key", async () => {
  const channel = {
    name: "一",
    provider: "openai",
    baseUrl: `${asElsewhere(provider.url)}/v1`,
    models: [],
    enabled: true,
  };
  await desktop.page.call("channel:create", { ...channel, apiKey: "sk-1" });
  await save({ manualUrl: `http://me:geheim@${proxy.address}` });
  const { host } = new URL(asElsewhere(provider.url));
  expect(await check()).toEqual({ success: true, message: `经过代理 ${proxy.address} 可以到达 ${host}` });
  // Exactly one request arrived, and it bore no key although the channel has one.
  expect(provider.requests.map(({ key }) => key)).toEqual(["none"]);
});

type System = Partial<Pick<SystemProxyPorts, "run" | "registry">>;
/**
 * Stands in for a port the platform should not need. If it is asked all the same, the throw turns
 * into an "unknown" result, which the rows with `{}` rely on.
 */
const refused = () => {
  throw new Error("refused");
};
/** As `scutil --proxy` writes it: what holds for all, and for one connection. */
const mac = (...lines: string[]): System => ({
  run: async () => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  FTPPassive : 1
${lines.map((line) => `  ${line}\n`).join("")}  __SCOPED__ : <dictionary> {
    en0 : <dictionary> {
      HTTPEnable : 1
      HTTPPort : 1
      HTTPProxy : elsewhere
    }
  }
}
`,
});
/**
 * `others` is spread last, so a row can switch `ProxyEnable` off or add a value such as
 * `ProxyOverride`. Names not listed read as undefined.
 */
const windows = (ProxyServer: string, others = {}): System => ({
  registry: { read: (_, name) => ({ ProxyEnable: 1, ProxyServer, ...others })[name] },
});

test.each<[platform: NodeJS.Platform, system: System, found: string]>([
  ["darwin", mac("HTTPEnable : 1", "HTTPPort : 8080", "HTTPProxy : 10.0.0.1"), "http://10.0.0.1:8080"],
  [
    "darwin",
    mac("HTTPEnable : 1", "HTTPPort : 1", "HTTPProxy : a", "HTTPSEnable : 1", "HTTPSPort : 2", "HTTPSProxy : b"),
    "http://b:2",
  ],
  [
    "darwin",
    mac("HTTPEnable : 0", "HTTPPort : 1", "HTTPProxy : a", "SOCKSEnable : 1", "SOCKSPort : 7891", "SOCKSProxy : ::1"),
    "socks5://[::1]:7891",
  ],
  ["darwin", mac("HTTPEnable : 0", "HTTPProxy : a"), "系统未配置代理"],
  ["darwin", {}, "macOS 代理检测失败"],
  ["win32", windows("e:5"), "http://e:5"],
  ["win32", windows("ftp=a:1;https=b:2;http=c:3"), "http://b:2"],
  ["win32", windows("socks=d:4"), "socks5://d:4"],
  ["win32", windows("ftp=a:1"), "无法读取代理服务器地址"],
  ["win32", windows("e:5", { ProxyEnable: 0 }), "系统未启用代理"],
  ["win32", {}, "Windows 代理检测失败"],
  [
    "win32",
    windows("", { ProxyEnable: 0, AutoConfigURL: "http://a/b.pac" }),
    "系统的代理由自动配置脚本决定，Riziro 不执行这种脚本，请手动填写地址",
  ],
  [
    "darwin",
    mac("HTTPEnable : 0", "ProxyAutoConfigEnable : 1", "ProxyAutoConfigURLString : http://a/b.pac"),
    "系统的代理由自动配置脚本决定，Riziro 不执行这种脚本，请手动填写地址",
  ],
  ["freebsd", {}, "不支持的平台: freebsd"],
])("the system proxy of %s", async (platform, system, found) => {
  const ports = { run: refused, registry: { read: refused }, environment: {}, ...system };
  const result = await detectSystemProxy({ platform, ...ports });
  // A found proxy is compared by its address, the other kinds by their message, so one column
  // serves both.
  expect("address" in result ? result.address : result.message).toBe(found);
});

test("what a system reaches without its proxy is found on each", async () => {
  const exceptionsOf = async (platform: NodeJS.Platform, system: System, environment = {}) => {
    const ports = { run: refused, registry: { read: refused }, environment, ...system };
    return detectSystemProxy({ platform, ...ports });
  };
  const ofWindows = windows("e:5", { ProxyOverride: "10.*;192.168.*.*;*.corp.cn;http://git:81;<local>" });
  expect(await exceptionsOf("win32", ofWindows)).toMatchObject({
    exceptions: ["10.0.0.0/8", "192.168.0.0/16", "corp.cn", "git:81", SIMPLE_NAMES],
  });
  const ofMac = mac("HTTPEnable : 1", "HTTPPort : 1", "HTTPProxy : a");
  expect(await exceptionsOf("darwin", ofMac)).toMatchObject({ exceptions: ["local", "169.254.0.0/16"] });
  const ofLinux = { HTTPS_PROXY: "http://a", NO_PROXY: ".corp.cn, 10.0.0.0/8" };
  expect(await exceptionsOf("linux", {}, ofLinux)).toMatchObject({ exceptions: ["corp.cn", "10.0.0.0/8"] });
});

test.each([
  ["10.*", "http://10.1.2.3:8000/v1", true],
  ["10.*", "https://110.1.2.3", false],
  ["10.*", "https://10.example.com", false],
  ["*.corp.cn", "https://llm.corp.cn/v1", true],
  ["*.corp.cn", "https://corp.cn.example.com", false],
  ["*.corp.cn", "https://mycorp.cn", false],
  ["git:81", "http://git:81", true],
  ["git:81", "http://git", false],
  ["<local>", "http://llm/v1", true],
  ["<local>", "https://api.example.com", false],
  ["<local>", "http://[fe80::1]/", false],
  ["*", "https://api.example.com", true],
  ["999.1/99", "https://api.example.com", false],
])("with the exception %s, %s goes around the proxy: %s", (list, url, isDirect) => {
  expect(isExcepted(readExceptions(list), url)).toBe(isDirect);
});

// Only on Linux does detection read the environment; elsewhere the real system would answer.
test.runIf(process.platform === "linux")("on Linux the environment names it", async () => {
  await save({ mode: "system" });
  expect(await desktop.page.call("proxy:detect-system")).toEqual({ success: false, message: "系统未配置代理环境变量" });
  expect((await fetchModels(provider.url)).success).toBe(true);
  // A decoy: `HTTPS_PROXY` comes first in the order of names, and a request sent to this address
  // would fail.
  vi.stubEnv("http_proxy", "http://127.0.0.1:9");
  vi.stubEnv("HTTPS_PROXY", `http://me:geheim@${proxy.address}`);
  expect(await desktop.page.call("proxy:detect-system")).toEqual({
    success: true,
    proxyUrl: `http://me@${proxy.address}`,
    message: `检测到系统代理: http://me@${proxy.address}`,
  });
  expect((await fetchModels()).success).toBe(true);
  expect(proxy.targets).toHaveLength(1);
  expect(desktop.everythingSaid()).not.toContain("geheim");
  vi.stubEnv("NO_PROXY", new URL(asElsewhere(provider.url)).hostname);
  await fetchModels();
  // The count stays at one because the provider's host is now an exception. The variable took
  // effect at once, as detection runs for each request.
  expect(proxy.targets).toHaveLength(1);
});

test("a removed password leaves the backup too", async () => {
  await save({ manualUrl: `me:geheim@${proxy.address}` });
  await save({ manualUrl: proxy.address });
  // The second save replaced a token by an address without a password, so no token may survive in
  // the backup.
  expect(readFileSync(`${path}.bak`, "utf8")).not.toMatch(/riziro(ss|v)1:/);
});
