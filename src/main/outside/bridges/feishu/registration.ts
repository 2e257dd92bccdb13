/**
 * An app for a bot, made by scanning a code: the platform asks whoever scans it, and gives the credentials to the host.
 * Its secret goes from here into the store, and never through a page.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import { askService, type HttpClient } from "@riziro/desktop/network";
import { drawCode } from "../draw-code";
import { placesOf } from "../media";
import { readRecord, textIn } from "../read-record";

const ACCOUNTS = { feishu: "https://accounts.feishu.cn", lark: "https://accounts.larksuite.com" };
const LARK_ADDRESS = "https://open.larksuite.com";
const LIFETIME_S = 600;
const INTERVAL_S = 5;
const SLOWER_S = 5;

const failures: Record<string, string> = {
  access_denied: "扫码的人没有同意创建应用",
  expired_token: "二维码已过期，请重新获取",
};

interface RegistrationParts {
  http: HttpClient;
  /** Of the open platform. Another one than its own only serves who tries this out, and does all of it then. */
  address: string;
  isTriedOut: boolean;
}

interface MadeApp {
  secret: string;
  /** Of the platform that it belongs to, when that is not the usual one. */
  address?: string | undefined;
}

export interface AppRegistrations {
  /** An app that was just made, while no bot has it. */
  find(appId: string): MadeApp | undefined;
  /** A bot has it now. */
  forget(appId: string): void;
  registerHandlers(messages: PageMessages): void;
  close(): void;
}

export function createAppRegistrations({ http, address, isTriedOut }: RegistrationParts): AppRegistrations {
  const accounts = isTriedOut ? { feishu: address, lark: address } : ACCOUNTS;
  const larkAddress = isTriedOut ? address : LARK_ADDRESS;
  const isOurs = placesOf(accounts.feishu, ["feishu.cn", "larksuite.com"]);
  const made = new Map<string, MadeApp>();
  let current: AbortController | undefined;

  async function ask(home: string, fields: Record<string, string>, signal: AbortSignal) {
    const request = {
      url: `${home}/oauth/v1/app/registration`,
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams(fields).toString(),
      signal,
    } as const;
    // That nobody has scanned it yet comes as a failure too.
    const { status, text } = await askService(http, request, []);
    const answer = readRecord(text);
    if (!answer) throw new Error(`飞书没有给出二维码: HTTP ${status}`);
    return answer;
  }

  async function register(window: DesktopWindow, signal: AbortSignal) {
    const begun = await ask(
      accounts.feishu,
      { action: "begin", archetype: "PersonalAgent", auth_method: "client_secret", request_user_info: "open_id" },
      signal,
    );
    const url = URL.parse(textIn(begun, "verification_uri_complete"));
    const device_code = textIn(begun, "device_code");
    if (!url || !isOurs(url) || !device_code) throw new Error("飞书没有给出二维码");
    for (const [name, value] of [
      ["from", "sdk"],
      ["source", "riziro"],
      ["tp", "sdk"],
    ])
      url.searchParams.set(name!, value!);
    const expireIn = Number(begun.expires_in) || LIFETIME_S;
    const dataUrl = await drawCode(url.href);
    if (!window.isClosed) window.send("feishu:register-app-qrcode", { url: url.href, dataUrl, expireIn });

    const end = Date.now() + expireIn * 1000;
    let interval = Number(begun.interval) || INTERVAL_S;
    let home = accounts.feishu;
    const tell = (status: string) => {
      if (!window.isClosed) window.send("feishu:register-app-status", { status, interval });
    };
    while (Date.now() < end) {
      const answer = await ask(home, { action: "poll", device_code }, signal).catch(
        (error: unknown): Record<string, unknown> => {
          signal.throwIfAborted();
          // Who scans it may wait in a lift. The next question may get through.
          console.warn("[飞书] 没有收到扫码结果，稍后再问:", error);
          return {};
        },
      );
      const brand = textIn(answer.user_info, "tenant_brand") || "feishu";
      const [appId, secret, error] = ["client_id", "client_secret", "error"].map((name) => textIn(answer, name));
      if (appId && secret) {
        made.set(appId, { secret, address: brand === "lark" ? larkAddress : undefined });
        return { appId, tenantBrand: brand, operatorOpenId: textIn(answer.user_info, "open_id") };
      }
      if (brand === "lark" && home !== accounts.lark) {
        home = accounts.lark;
        tell("domain_switched");
        continue;
      }
      if (error === "slow_down") interval += SLOWER_S;
      else if (error && error !== "authorization_pending")
        throw new Error(failures[error] ?? `飞书没有创建应用: ${error}`);
      tell(error === "slow_down" ? "slow_down" : "polling");
      await wait(interval * 1000, undefined, { signal });
    }
    throw new Error(failures.expired_token);
  }

  return {
    find: (appId) => made.get(appId),
    forget: (appId) => void made.delete(appId),
    registerHandlers(messages) {
      messages.handle("feishu:register-app-start", async ({ window }) => {
        current?.abort(new Error("已经开始另一次扫码"));
        const mine = (current = new AbortController());
        try {
          return await register(window, mine.signal);
        } finally {
          if (current === mine) current = undefined;
        }
      });
      messages.handle("feishu:register-app-cancel", () => current?.abort(new Error("扫码已取消")));
    },
    close: () => current?.abort(),
  };
}
