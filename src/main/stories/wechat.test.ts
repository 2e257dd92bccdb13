/** A person scans a code, and writes to their agent from WeChat. */
import { readdirSync, readFileSync } from "node:fs";
import type { BotConnection } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { startWeChatService, type WeChatService } from "../../../tools/wechat-service";
import { until, type AgentHost } from "./test-agent-host";
import { PICTURE, startBotHost } from "./test-bots";
import { provideHome } from "./test-home";

provideHome();

let wechat: WeChatService;
let host: AgentHost;

// The address file needs the url of a running service, so the service starts first. The host
// starts later, in begin, once the variable is set.
beforeEach(async () => {
  wechat = await startWeChatService();
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { wechat: wechat.url } }));
});
// The host ends first, while the service it talks to still answers.
afterEach(async () => {
  await host.end();
  await wechat.close();
});

const shown = () => host.page.call("bots:list", "wechat");
const account = async () => (await shown()).bots[0];
const hasStatus = (status: BotConnection) => until(async () => (await account())?.status === status);
const scan = () => host.page.call("bots:start-scan", "wechat");
/**
 * The code comes some time after the scan has begun. Until then the chain gives undefined, and the
 * wait goes on.
 */
const isCodeShown = () => until(async () => (await shown()).scan?.code?.picture.startsWith("data:image/png"));
async function begin(runtime: AgentRuntime = "pi"): Promise<void> {
  host = await startBotHost(runtime);
  await logIn();
}
/**
 * Plays both sides of a login. The promise of the scan is kept, not awaited, because it settles
 * only after the phone has confirmed. Between the two codes the page must have shown the first, or
 * the confirmation could overtake it.
 */
async function logIn(owner?: string): Promise<void> {
  const login = scan();
  await isCodeShown();
  wechat.setCode("scaned");
  await until(async () => (await shown()).scan?.progress === "已扫码，请在手机上确认");
  wechat.setCode("confirmed", owner);
  await login;
  await hasStatus("connected");
}
const answersIn = (chatId = "wx-owner") => wechat.answersIn(chatId);
/**
 * Looks through all answers the chat has had so far, so the awaited text must be one that no
 * earlier answer contains.
 */
const answered = (text: string, chatId?: string) => until(() => answersIn(chatId).find((one) => one.includes(text)));

const work = "on %s who scans the code gets work done, a stranger only when allowed, and a kill loses nothing";
test.each<AgentRuntime>(["pi", "claude"])(work, async (runtime) => {
  await begin(runtime);
  // One character more than fits: 4001 are expected to arrive as 4000 and 1.
  host.provider.play({ steps: [{ say: "长".repeat(4001) }] });
  wechat.write({ text: "写" });
  wechat.write({ text: "周报" });
  const lengths = () => answersIn().map((text) => text.length);
  // The parts arrive one by one, so the lengths are compared only when the short last one is
  // there.
  await until(() => lengths().at(-1) === 1);
  expect(lengths().slice(-2)).toEqual([4000, 1]);

  // 21 MB is just over the limit of 20, so of three attachments the picture and the text file
  // remain, which makes the 2 in the answer.
  const recording = { name: "录像.mp4", data: Buffer.alloc(21 * 1024 * 1024) };
  wechat.write({ pictures: [PICTURE], files: [recording, { name: "合同.txt", data: Buffer.from("甲方") }] });
  await answered("📎 已收到 2 个文件");
  expect(answersIn()).toContain("⚠️ 一个文件超过 20MB，已跳过");
  host.provider.play({ steps: [{ say: "看过了" }] });
  wechat.write({ text: "看一下" });
  await answered("看过了");
  // The question came after the files, yet the request it leads to has to name both, the picture
  // first.
  expect(host.asked().at(-1)).toMatch(/wechat-[\d-]+\.png[\s\S]*合同\.txt/);

  wechat.write({ text: "你好", from: "wx-guest" });
  // The refusal is awaited first. Without it, the empty list of answers could just mean that the
  // message had not been handled yet.
  await until(async () => (await account())?.refusedSenders?.length === 1);
  expect(answersIn("wx-guest")).toEqual([]);
  await host.page.call("bots:allow-sender", "wechat", "wechat", "wx-guest");
  host.provider.play({ steps: ["silence"] });
  wechat.write({ text: "写一份长报告", from: "wx-guest" });
  // The stop is sent only when the provider has been asked, so that there is a turn to stop.
  await until(() => host.asked().some((body) => body.includes("长报告")));
  wechat.write({ text: "/stop", from: "wx-guest" });
  await answered("✅ 已停止 Agent", "wx-guest");

  const told = await account();
  // The page sees the owner among the allowed. On disk the owner stands in the credentials alone,
  // and the list holds only the guest.
  expect(told).toMatchObject({ enabled: true, ownerId: "wx-owner", allowedUserIds: ["wx-owner", "wx-guest"] });
  // A token could reach the page in an answer or in a pushed event, so both are searched.
  expect(JSON.stringify([told, host.page.received("bots:changed")])).not.toMatch(/token|riziross1|rizirov1/i);
  const stored = readFileSync(host.layout.wechatBotsPath, "utf8");
  expect(JSON.parse(stored)).toMatchObject({ credentials: { ilinkUserId: "wx-owner" }, allowedUserIds: ["wx-guest"] });
  expect(stored).not.toContain("wx-token");

  await host.restart({ isKilled: true });
  host.provider.play({ steps: [{ say: "还在" }] });
  wechat.write({ text: "在吗" });
  await answered("还在");
  // Exactly one such answer shows that the restart did not answer the earlier message again.
  expect(answersIn().filter((text) => text === "看过了")).toHaveLength(1);

  // The message is written while the service still fails, so it can only be fetched after the
  // failure has been lifted.
  wechat.setFailure(503);
  await until(() => !wechat.isAsked());
  wechat.write({ text: "醒了吗" });
  host.desktop.presence.happens("resumed");
  wechat.setFailure();
  host.provider.play({ steps: [{ say: "醒了" }] });
  await answered("醒了");
});

test("a login that has run out is told, and another one helps", async () => {
  await begin();
  await until(wechat.isAsked);
  wechat.endLogin();
  await hasStatus("error");
  expect((await account())?.errorMessage).toBe("微信会话已过期，请重新扫码登录");

  // The expectation is attached before the code expires, so the rejection finds a handler when it
  // comes.
  const expired = expect(scan()).rejects.toThrow("二维码已过期");
  await isCodeShown();
  wechat.setCode("expired");
  await expired;
  const cancelled = scan();
  await isCodeShown();
  await host.page.call("bots:cancel-scan", "wechat");
  // A cancelled scan resolves to false instead of rejecting, and leaves the error of the ended
  // login as it was.
  expect(await cancelled).toBe(false);
  expect(await account()).toMatchObject({ status: "error" });
  await host.page.call("bots:save", "wechat", { id: "wechat", enabled: false });
  expect(await account()).toMatchObject({ status: "disconnected" });

  await logIn();
  wechat.write({ text: "/now" });
  await answered("当前");
  // With a new owner the former one becomes a stranger: the same command from wx-owner is now
  // refused.
  await logIn("wx-next");
  wechat.write({ text: "/now" });
  await until(async () => (await account())?.refusedSenders?.some(({ userId }) => userId === "wx-owner"));
  const metadataFiles = () => readdirSync(host.layout.configDir).filter((name) => name.includes("wechat-metadata"));
  // Files must exist before the removal, or their absence afterwards would prove nothing.
  expect(metadataFiles()).not.toEqual([]);
  await host.page.call("bots:remove", "wechat", "wechat");
  expect(metadataFiles()).toEqual([]);
  expect(await shown()).toEqual({ bots: [] });
  await expect(host.page.call("bots:save", "wechat", { enabled: true })).rejects.toThrow("请先扫码登录");
});
