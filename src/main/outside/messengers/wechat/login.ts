/** Whoever scans the code lets their account act as a bot here. */
import { setTimeout as wait } from "node:timers/promises";
import { asText } from "@riziro/shared";
import { askService, type HttpClient } from "@riziro/desktop/network";
import type { ScannedBot, ScanningParts } from "../platform";
import { readRecord } from "../read-record";
import { weChatPlaces } from "./places";

/**
 * How long one question about the code's state may stay open before it is asked anew.
 */
const ASKING_LIMIT_MS = 40_000;
/** The platform holds each question for a while, as long as it is well. */
const PAUSE_MS = 1000;

interface LoginSite {
  http: HttpClient;
  address: string;
}

/**
 * Fetches a code, has it shown, then asks for its state until it is confirmed or expired, or
 * `signal` aborts. `tell` can be called repeatedly, once for each answer that says the code was
 * scanned.
 */
export async function logIn(
  { http, address }: LoginSite,
  { signal, showCode, tell }: ScanningParts,
): Promise<ScannedBot> {
  const begin = { url: `${address}/ilink/bot/get_bot_qrcode?bot_type=3`, signal };
  const { status, isSuccess, text } = await askService(http, begin, []);
  if (!isSuccess) throw new Error(`获取二维码失败: HTTP ${status}`);
  const { qrcode, qrcode_img_content: content } = readRecord(text) ?? {};
  if (!asText(qrcode) || !asText(content)) throw new Error("获取二维码失败: 微信没有给出二维码");
  await showCode(asText(content));

  const url = `${address}/ilink/bot/get_qrcode_status?qrcode=${encodeURIComponent(asText(qrcode))}`;
  for (;;) {
    const limit = AbortSignal.timeout(ASKING_LIMIT_MS);
    // The other time limits are twice as long, so that `limit` fires first and the catch below can
    // recognise it.
    const request = { url, signal: AbortSignal.any([signal, limit]), answerTimeoutMs: 2 * ASKING_LIMIT_MS };
    const asked = await askService(http, request, [], { timeLimitMs: 2 * ASKING_LIMIT_MS }).catch((error: unknown) => {
      signal.throwIfAborted();
      // Running into `limit` is normal while nobody scans: `asked` stays undefined and the loop
      // goes on. Other errors end the login.
      if (!limit.aborted) throw error;
    });
    // A failed status or unreadable answer counts as no news, and the question is repeated.
    const answer = asked?.isSuccess ? readRecord(asked.text) : undefined;
    if (answer?.status === "scaned") tell("已扫码，请在手机上确认");
    if (answer?.status === "expired") throw new Error("二维码已过期，请重新获取");
    if (answer?.status === "confirmed") return accountIn(answer, address);
    await wait(PAUSE_MS, undefined, { signal });
  }
}

function accountIn(answer: Record<string, unknown>, address: string): ScannedBot {
  const [secret, account, baseUrl, ownerId] = ["bot_token", "ilink_bot_id", "baseurl", "ilink_user_id"].map((name) =>
    asText(answer[name]),
  ) as [string, string, string, string];
  if (!secret || !account) throw new Error("扫码成功但未获取到有效凭证");
  // The address is stored and later receives the token, so a foreign one fails the login. A blank
  // one is accepted; the client then uses the general address.
  if (baseUrl && !weChatPlaces(address).isOurs(baseUrl)) throw new Error("扫码成功，但给出的服务地址不属于微信");
  return { account, secret, address: baseUrl, ownerId, allowedUserIds: [] };
}
