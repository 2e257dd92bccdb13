import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test, vi } from "vitest";
import { startPictureService, type PictureServiceOptions } from "../../../../tools/picture-service";
import { pngOf } from "../../../../tools/sample-files/png";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createPictures, type PictureRequest, type PictureSettings } from ".";
import { createAgentPictures, type AgentPicturesPorts } from "./agent";

/**
 * The key that the service accepts, and in the account test also the bearer token that works after
 * renewal.
 */
const KEY = "sk-picture-key";

interface Setup extends Omit<PictureServiceOptions, "key"> {
  settings?: Partial<PictureSettings>;
  /** One account session after another, as the service refuses them. */
  tokens?: string[];
}

/**
 * Console warnings and errors are silenced, since many cases fail on purpose. Clean-up is
 * registered before the test makes its first request, so it also runs when an expectation fails.
 */
async function start({ settings, tokens = [], ...options }: Setup = {}) {
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const service = await startPictureService({ key: KEY, ...options });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  onTestFinished(async () => {
    await Promise.all([http.close(), service.close()]);
    vi.restoreAllMocks();
  });
  // The first token is the current session, and an empty list means signed out. The slash at the
  // end of baseUrl is one that askManagedRoute has to strip before adding its path.
  const session = async () => {
    const [bearer] = tokens;
    return bearer ? { baseUrl: `${service.url}/`, bearer, accessToken: bearer, accountId: "li" } : undefined;
  };
  const pictures = createPictures({
    http,
    // The overrides are spread last, so a case names only what differs. The blank model selects
    // the provider's own.
    settings: () => ({ mode: "byok", provider: "openai", apiKey: KEY, baseUrl: service.url, model: "", ...settings }),
    account: {
      isSignedIn: () => tokens.length > 0,
      session,
      // Drops the refused token before reading the next. When none is left it gives undefined, and
      // askManagedRoute then returns the 401 as it is.
      recoverSession: async () => (tokens.shift(), session()),
    },
    recoveryDelaysMs: [1, 1, 1],
  });
  // The spaces around the prompt are there to be trimmed: the requests are expected to hold "一盆葱".
  const make = (request: Partial<PictureRequest> = {}) =>
    pictures.make({ prompt: " 一盆葱 ", idempotencyKey: "a:1", signal: new AbortController().signal, ...request });
  return { service, make, test: pictures.test };
}

const reference = (name: string, mediaType = "image/png") => ({
  bytes: pngOf([1, 2, 3], 4, 4),
  mediaType,
  filename: name,
});

test("each service is asked in its own form", async () => {
  // The first order is refused over response_format, so askWithKey sends it once more without that
  // field. This is why one make leaves two requests below.
  const openai = await start({ failures: ["refuse-format"] });
  // "best" is on no list of qualities, so it is sent as "auto".
  expect(await openai.make({ size: "1536x1024", quality: "best" })).toMatchObject({
    mediaType: "image/png",
    mode: "byok",
    revisedPrompt: "一盆葱，柔和的光线",
  });
  const asked = { model: "gpt-image-1", prompt: "一盆葱", size: "1536x1024", quality: "auto", n: 1 };
  expect(openai.service.requests.map(({ fields }) => fields)).toEqual([
    { ...asked, response_format: "b64_json" },
    asked,
  ]);

  // Five references go in and four arrive. Having any at all moves the order from "generations" to
  // "edits".
  await openai.make({ references: ["a", "b", "c", "d", "e"].map((name) => reference(name)) });
  expect(openai.service.requests.at(-1)).toMatchObject({
    path: "/v1/images/edits",
    fields: { n: "1", "image[]": ["a image/png", "b image/png", "c image/png", "d image/png"] },
  });

  // The service's revised prompt grows with the prompt, so 20,000 characters overrun the limit of
  // 10,000.
  const { revisedPrompt } = await openai.make({ prompt: "葱".repeat(20_000) });
  expect(revisedPrompt).toHaveLength(10_000);

  // With the model left blank the default is used, the one model for which quality is passed on.
  const xai = await start({ settings: { provider: "xai" } });
  await xai.make({ size: "1024x1536", quality: "high", references: [reference("a")] });
  expect(xai.service.requests[0]!.fields).toMatchObject({
    aspect_ratio: "2:3",
    resolution: "2k",
    quality: "high",
    image: { type: "image_url", url: expect.stringMatching(/^data:image\/png;base64,iVBOR/) as string },
  });
  // The type is checked before anything is sent, so the count of requests stays at one.
  await expect(xai.make({ references: [reference("a", "image/gif")] })).rejects.toThrow("仅支持 PNG、JPEG 或 WebP");
  expect(xai.service.requests).toHaveLength(1);
});

test("an order that the gateway gave up on makes one picture, and so does a renewed session", async () => {
  // The first POST carries "expired" and gets a 401; the session is renewed and the second POST
  // ends in a 504. From there only GETs follow, one for each of the three recovery delays, and the
  // last brings the picture. Both POSTs carry the same key; the GETs have it in their path instead
  // of a header.
  const { service, make } = await start({
    settings: { mode: "official", apiKey: "" },
    tokens: ["expired", KEY],
    failures: ["time-out"],
  });
  expect(await make()).toMatchObject({ mode: "official" });
  expect(service.drawn()).toBe(1);
  expect(service.requests.map(({ method, idempotencyKey }) => [method, idempotencyKey])).toEqual([
    ["POST", "a:1"],
    ["POST", "a:1"],
    ...Array.from({ length: 3 }, () => ["GET", undefined]),
  ]);
});

test("a picture left elsewhere is fetched without the key, and never from this machine's other programs", async () => {
  const own = await start({ leaveAt: "" });
  await own.make();
  // This picture lies at the service's own origin, the trusted one, so fetching it carries the key
  // too.
  expect(own.service.requests.map(({ path, key }) => [path, key])).toEqual([
    ["/v1/images/generations", KEY],
    ["/pictures/1.png", KEY],
  ]);
  const other = await startPictureService({ key: "other" });
  onTestFinished(other.close);
  const lured = await start({ leaveAt: other.url });
  await expect(lured.make()).rejects.toThrow("图片生成结果无法读取，本次不会报告为成功。");
  // The other service is not contacted at all, which is more than the key being withheld.
  expect(other.requests).toEqual([]);
});

// Refusals keep their own words, so their patterns start at once with the reason; only the last
// case, where no service answers, gets the general prefix. The wrong key comes back masked
// although the service repeats it. Quota words under a 429 still count as asking too fast, not as
// lack of money.
test.each<[Setup, RegExp]>([
  [{ settings: { mode: "official" } }, /^官方生图需要先登录 Riziro 团队账号。$/],
  [{ settings: { apiKey: "" } }, /^请先在“自带 Key”模式填写 API Key。$/],
  [{ settings: { apiKey: "wrong-key" } }, /^API Key 不正确.*（401：Incorrect API key: \*\*\*）$/],
  [{ failures: ["time-out"] }, /^图片服务没有及时画完/],
  [{ failures: [{ status: 400, message: "Billing hard limit has been reached" }] }, /^图片服务的余额或额度不足/],
  [{ failures: [{ status: 429, message: "Resource has been exhausted (e.g. check quota)." }] }, /^请求过于频繁/],
  [{ failures: [{ status: 400, message: "Rejected by our safety system" }] }, /^图片服务不接受这个内容/],
  [{ settings: { baseUrl: "http://127.0.0.1:1" } }, /^图片生成失败：/],
])("what went wrong is said in words (%#)", async (setup, words) => {
  const { make, service } = await start(setup);
  await expect(make()).rejects.toThrow(words);
  expect(service.drawn()).toBe(0);
});

test("a test of the connection makes no picture", async () => {
  const { test, service } = await start();
  expect(await test()).toEqual({ success: true, message: "连接成功，OpenAI Images API 可用" });
  expect(service.drawn()).toBe(0);
  // A failed check is returned as a result rather than thrown, and its message starts with the
  // provider's label.
  expect(await (await start({ settings: { provider: "xai", apiKey: "wrong" } })).test()).toEqual({
    success: false,
    message: expect.stringContaining("xAI Grok API 请求失败 (401)") as string,
  });
});

test("a picture that the person has ordered again can be stopped", async () => {
  const folder = await mkdtemp(join(tmpdir(), "riziro-pictures-"));
  onTestFinished(() => removeFolder(folder));
  const make = vi.fn<AgentPicturesPorts["pictures"]["make"]>();
  // Only the first call fails by itself. Later ones stay pending until their signal is aborted,
  // which gives the test a retry to stop.
  make.mockRejectedValueOnce(new Error("画笔断了"));
  make.mockImplementation(
    ({ signal }) => new Promise((_, reject) => signal!.addEventListener("abort", () => reject(new Error("aborted")))),
  );
  const pictures = createAgentPictures({
    isReady: () => true,
    pictures: { make },
    storageDirOf: () => folder,
    callsOf: async () => new Set(),
    readPicture: () => Promise.reject(new Error("none")),
    showElsewhere: async () => undefined,
    changed: () => {},
  });
  const turn = { sessionId: "s", cwd: folder };
  // Reads the list anew on each call, so the polls below see the newest entry and its present
  // status.
  const last = async () => (await pictures.list("s")).at(-1)!;
  const [tool] = pictures.toolsFor(turn);
  await expect(
    tool!.run({ prompt: "葱" }, { toolUseId: "t", signal: new AbortController().signal } as never),
  ).rejects.toThrow("画笔断了");
  const { id: failed } = await last();
  await pictures.retry(turn, failed);
  await expect.poll(last).toMatchObject({ status: "requesting", retryOf: failed });
  // The mock hears an abort only once it has been called and is listening. Stopping before this
  // second call could leave its promise pending for good.
  await expect.poll(() => make.mock.calls).toHaveLength(2);
  // The retry has an entry and an id of its own; the failed picture's id is not the one to stop.
  await pictures.stopRetry("s", (await last()).id);
  await expect.poll(last).toMatchObject({ status: "failed", error: "已停止" });
});
