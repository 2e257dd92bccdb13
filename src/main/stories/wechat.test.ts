/** A person scans a code, and writes to their agent from WeChat. */
import { readdirSync, readFileSync } from "node:fs";
import type { WeChatBridgeState } from "@riziro/shared/messages";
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

beforeEach(async () => {
  wechat = await startWeChatService();
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { wechat: wechat.url } }));
});
afterEach(async () => {
  await host.end();
  await wechat.close();
});

const state = () => host.page.call("wechat:get-status");
const hasStatus = (status: WeChatBridgeState["status"]) => until(async () => (await state()).status === status);
async function begin(runtime: AgentRuntime = "pi"): Promise<void> {
  host = await startBotHost(runtime);
  await logIn();
}
async function logIn(owner?: string): Promise<void> {
  const login = host.page.call("wechat:start-login");
  await until(async () => (await state()).qrCodeData?.startsWith("data:image/png"));
  wechat.setCode("scaned");
  await hasStatus("scanned");
  wechat.setCode("confirmed", owner);
  await login;
  await hasStatus("connected");
}
const answersIn = (chatId = "wx-owner") => wechat.answersIn(chatId);
const answered = (text: string, chatId?: string) => until(() => answersIn(chatId).find((one) => one.includes(text)));

const work = "on %s who scans the code gets work done, a stranger only when allowed, and a kill loses nothing";
test.each<AgentRuntime>(["pi", "claude"])(work, async (runtime) => {
  await begin(runtime);
  host.provider.play({ steps: [{ say: "长".repeat(4001) }] });
  wechat.write({ text: "写" });
  wechat.write({ text: "周报" });
  const lengths = () => answersIn().map((text) => text.length);
  await until(() => lengths().at(-1) === 1);
  expect(lengths().slice(-2)).toEqual([4000, 1]);

  const recording = { name: "录像.mp4", data: Buffer.alloc(21 * 1024 * 1024) };
  wechat.write({ pictures: [PICTURE], files: [recording, { name: "合同.txt", data: Buffer.from("甲方") }] });
  await answered("📎 已收到 2 个文件");
  expect(answersIn()).toContain("⚠️ 一个文件超过 20MB，已跳过");
  host.provider.play({ steps: [{ say: "看过了" }] });
  wechat.write({ text: "看一下" });
  await answered("看过了");
  expect(host.asked().at(-1)).toMatch(/wechat-[\d-]+\.png[\s\S]*合同\.txt/);

  wechat.write({ text: "你好", from: "wx-guest" });
  await until(async () => (await state()).refusedSenders?.length === 1);
  expect(answersIn("wx-guest")).toEqual([]);
  await host.page.call("bots:allow-sender", "wechat", "wechat", "wx-guest");
  host.provider.play({ steps: ["silence"] });
  wechat.write({ text: "写一份长报告", from: "wx-guest" });
  await until(() => host.asked().some((body) => body.includes("长报告")));
  wechat.write({ text: "/stop", from: "wx-guest" });
  await answered("✅ 已停止 Agent", "wx-guest");

  const config = await host.page.call("wechat:get-config");
  expect(config).toMatchObject({
    enabled: true,
    allowedUserIds: ["wx-guest"],
    credentials: { ilinkUserId: "wx-owner" },
  });
  expect(JSON.stringify([config, await state()])).not.toMatch(/token/i);
  expect(readFileSync(host.layout.weChatConfigPath, "utf8")).not.toContain("wx-token");

  await host.restart({ isKilled: true });
  host.provider.play({ steps: [{ say: "还在" }] });
  wechat.write({ text: "在吗" });
  await answered("还在");
  expect(answersIn().filter((text) => text === "看过了")).toHaveLength(1);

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
  expect((await state()).errorMessage).toBe("微信会话已过期，请重新扫码登录");

  const expired = expect(host.page.call("wechat:start-login")).rejects.toThrow("二维码已过期");
  await until(async () => (await state()).qrCodeData);
  wechat.setCode("expired");
  await expired;
  const cancelled = host.page.call("wechat:start-login");
  await until(async () => (await state()).qrCodeData);
  await host.page.call("wechat:cancel-login");
  await cancelled;
  expect((await state()).status).toBe("error");
  await host.page.call("wechat:save-config", { enabled: false });
  expect((await state()).status).toBe("disconnected");

  await logIn();
  wechat.write({ text: "/now" });
  await answered("当前");
  await logIn("wx-next");
  wechat.write({ text: "/now" });
  await until(async () => (await state()).refusedSenders?.some(({ userId }) => userId === "wx-owner"));
  const placeOf = () => readdirSync(host.layout.configDir).filter((name) => name.includes("wechat-metadata"));
  expect(placeOf()).not.toEqual([]);
  await host.page.call("wechat:logout");
  expect(placeOf()).toEqual([]);
  expect(await host.page.call("wechat:get-config")).toEqual({ enabled: false, credentials: null });
  await expect(host.page.call("wechat:save-config", { enabled: true })).rejects.toThrow("请先扫码登录");
});
