/** The interface through which an account acts as a bot. */
import { randomBytes } from "node:crypto";
import { asText } from "@riziro/shared";
import { askService, type HttpClient } from "@riziro/desktop/network";
import { readRecord } from "../read-record";
import { PlatformRefusal } from "../speaking";

/**
 * `open` compares the error code of `getUpdates` with this one, and treats it apart from all other
 * codes.
 */
export const LOGIN_EXPIRED = -14;
export const FROM_BOT = 2;
const FINISHED = 2;
const TEXT = 1;

interface ClientParts {
  http: HttpClient;
  address: string;
  botId: string;
  token: string;
}

interface News {
  /** 0 when there is none. */
  errorCode: number;
  errorText: string;
  /** Where the next question goes on. Blank when that has not changed. */
  cursor: string;
  messages: readonly unknown[];
}

export type WeChatClient = ReturnType<typeof createClient>;

/**
 * Both methods go through `post`, which throws on a failed status or an answer that is no record.
 * An error code inside a well-formed answer is left to them: `getUpdates` hands it on, `sendText`
 * throws.
 */
export function createClient({ http, address, botId, token }: ClientParts) {
  // A random 32-bit number, written in decimal and then in Base64. It is made once, so all
  // requests of one client carry the same.
  const uin = Buffer.from(String(randomBytes(4).readUInt32LE())).toString("base64");

  async function post(path: string, body: object, timeLimitMs: number, signal?: AbortSignal) {
    const request = {
      url: `${address.replace(/\/+$/, "")}/ilink/bot/${path}`,
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        AuthorizationType: "ilink_bot_token",
        Authorization: `Bearer ${token}`,
        "X-WECHAT-UIN": uin,
      },
      body: JSON.stringify(body),
      ...(signal && { signal }),
    } as const;
    const { isSuccess, status, text } = await askService(http, request, [token], { timeLimitMs });
    if (!isSuccess) throw new Error(`HTTP ${status}: ${text.slice(0, 300)}`);
    const answer = readRecord(text);
    if (!answer) throw new Error("微信的回答不是 JSON");
    return answer;
  }

  return {
    /** The platform answers when there is a message, or after half a minute. */
    async getUpdates(cursor: string, signal: AbortSignal): Promise<News> {
      const body = { get_updates_buf: cursor, base_info: { channel_version: "1.0.0" } };
      // The limit has to stay above the half minute for which the platform may hold the question,
      // or quiet times would look like failures.
      const answer = await post("getupdates", body, 45_000, signal);
      return {
        errorCode: errorIn(answer),
        errorText: asText(answer.errmsg),
        cursor: asText(answer.get_updates_buf),
        messages: Array.isArray(answer.msgs) ? answer.msgs : [],
      };
    },
    /** Two with the same number are one message. */
    async sendText(toUserId: string, text: string, to: { contextToken: string; number: number }): Promise<void> {
      // The `client_id` comes from the caller's number alone, so a retry has to pass the same
      // number to count as the same message.
      const msg = {
        from_user_id: botId,
        to_user_id: toUserId,
        client_id: `riziro_${to.number}`,
        message_type: FROM_BOT,
        message_state: FINISHED,
        context_token: to.contextToken,
        item_list: [{ type: TEXT, text_item: { text } }],
      };
      const answer = await post("sendmessage", { msg, base_info: {} }, 15_000);
      const code = errorIn(answer);
      // A refusal ends the retries of `insist` at once, while the plain errors from `post` are
      // tried again.
      if (code) throw new PlatformRefusal(`${asText(answer.errmsg)} (${code})`);
    },
  };
}

/**
 * Zero, missing and non-numeric values fall through to the next: `{ errcode: 0, ret: -14 }` gives
 * -14, and an answer with neither gives 0.
 */
const errorIn = ({ errcode, ret }: Record<string, unknown>) => Number(errcode) || Number(ret) || 0;
