/** An app that stands for a bot, made by scanning a code: the platform asks whoever scans it, and gives the credentials. */
import { setTimeout as wait } from "node:timers/promises";
import { askService, type HttpClient } from "@riziro/desktop/network";
import { placesOf } from "../media";
import type { ScannedBot, ScanningParts } from "../platform";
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

interface RegistrationSite {
  http: HttpClient;
  /** Where somebody tries this out. Blank for the platform itself. */
  tried: string;
}

export async function registerApp(
  { http, tried }: RegistrationSite,
  { signal, showCode, tell }: ScanningParts,
): Promise<ScannedBot> {
  const accounts = tried ? { feishu: tried, lark: tried } : ACCOUNTS;
  const isOurs = placesOf(accounts.feishu, ["feishu.cn", "larksuite.com"]);

  async function ask(home: string, fields: Record<string, string>) {
    const request = {
      url: `${home}/oauth/v1/app/registration`,
      method: "POST",
      headers: { "content-type": "application/x-www-form-urlencoded" },
      body: new URLSearchParams(fields).toString(),
      signal,
    } as const;
    // That nobody has scanned the code yet comes as a failure too.
    const { status, text } = await askService(http, request, []);
    const answer = readRecord(text);
    if (!answer) throw new Error(`飞书没有给出二维码: HTTP ${status}`);
    return answer;
  }

  const begun = await ask(accounts.feishu, {
    action: "begin",
    archetype: "PersonalAgent",
    auth_method: "client_secret",
    request_user_info: "open_id",
  });
  const url = URL.parse(textIn(begun, "verification_uri_complete"));
  const device_code = textIn(begun, "device_code");
  if (!url || !isOurs(url) || !device_code) throw new Error("飞书没有给出二维码");
  for (const [name, value] of Object.entries({ from: "sdk", source: "riziro", tp: "sdk" })) {
    url.searchParams.set(name, value);
  }
  await showCode(url.href);

  const end = Date.now() + (Number(begun.expires_in) || LIFETIME_S) * 1000;
  let interval = Number(begun.interval) || INTERVAL_S;
  let home = accounts.feishu;
  while (Date.now() < end) {
    const answer = await ask(home, { action: "poll", device_code }).catch((error: unknown): Record<string, unknown> => {
      signal.throwIfAborted();
      // Who scans the code may wait in a lift. The next question may get through.
      console.warn("[飞书] 没有收到扫码结果，稍后再问:", error);
      return {};
    });
    const isLark = textIn(answer.user_info, "tenant_brand") === "lark";
    const [account, secret, error] = ["client_id", "client_secret", "error"].map((name) => textIn(answer, name));
    if (account && secret) {
      // Who has scanned the code is the first whom it serves.
      const allowedUserIds = [textIn(answer.user_info, "open_id")].filter(Boolean);
      return { account, secret, allowedUserIds, address: isLark ? tried || LARK_ADDRESS : undefined };
    }
    if (isLark && home !== accounts.lark) {
      home = accounts.lark;
      tell("已切换到国际版域名");
      continue;
    }
    if (error === "slow_down") interval += SLOWER_S;
    else if (error && error !== "authorization_pending")
      throw new Error(failures[error] ?? `飞书没有创建应用: ${error}`);
    tell(error === "slow_down" ? "轮询节奏已自动放慢" : "等待扫码确认中…");
    await wait(Math.max(Math.min(interval * 1000, end - Date.now()), 0), undefined, { signal });
  }
  throw new Error(failures.expired_token);
}
