/** The line over which DingTalk delivers. Each frame is answered when what it brings is safe; until then it comes again. */
import { isRecord } from "@riziro/shared";
import type { PlatformSite } from "../media";
import type { BotCredentials, BotLine } from "../platform";
import { readRecord } from "../read-record";
import { askDingTalk } from "./service";

export const ROBOT_MESSAGES = "/v1.0/im/bot/messages/get";

interface StreamHearing {
  /** Besides events, which come in any case. */
  topics: readonly string[];
  /** Never rejects. `data` is what the platform has sent, unread. */
  hear(data: unknown): Promise<void>;
  lost(): void;
}

interface Frame {
  type: string;
  headers: Record<string, unknown>;
  data: unknown;
}

/**
 * Asks over HTTP for an endpoint and a ticket, then opens a socket there. Failures up to that
 * point reject; a line that ends later is told through `lost`.
 */
export async function openStream(
  site: PlatformSite,
  { account: clientId, secret: clientSecret }: BotCredentials,
  { topics, hear, lost }: StreamHearing,
): Promise<BotLine> {
  // With no topics, only events are subscribed to, which is how the connection test avoids taking
  // messages.
  const subscriptions = [{ type: "EVENT", topic: "*" }, ...topics.map((topic) => ({ type: "CALLBACK", topic }))];
  const { endpoint, ticket } = await askDingTalk(
    site,
    "/v1.0/gateway/connections/open",
    { clientId, clientSecret, subscriptions, ua: "riziro" },
    { failure: "钉钉没有接受 Client ID 和 Client Secret", secrets: [clientSecret] },
  );
  const url = typeof endpoint === "string" ? URL.parse(endpoint) : null;
  // The endpoint must belong to the platform before the ticket is put into its address.
  if (!url || !site.isOurs(url) || typeof ticket !== "string") throw new Error("钉钉没有给出可用的连接地址");
  url.searchParams.set("ticket", ticket);

  // Frames are not awaited here, so a slow `hear` does not hold up the answer to a ping.
  const socket = await site.http.openSocket({ url: url.href, lost: () => lost(), hear: (text) => void take(text) });
  // The frame's own `messageId` goes back with the answer. A string, such as a ping's data, is
  // sent unchanged; an object is turned into JSON first.
  const answer = ({ headers }: Frame, data: unknown) =>
    socket.send(
      JSON.stringify({
        code: 200,
        headers: { contentType: "application/json", messageId: headers.messageId },
        message: "OK",
        data: typeof data === "string" ? data : JSON.stringify(data),
      }),
    );

  async function take(text: string | Uint8Array): Promise<void> {
    const frame = readFrame(text);
    if (!frame) return console.warn("[钉钉 Bridge] 解析消息失败: 不是 Stream 帧");
    const { type, headers, data } = frame;
    if (type === "SYSTEM") {
      if (headers.topic === "ping") answer(frame, data);
      // The platform ends the line soon, and delivers nothing more over it.
      if (headers.topic !== "disconnect") return;
      // Only `disconnect` gets this far; a ping and other system topics have returned above.
      socket.close();
      return lost();
    }
    if (type === "EVENT") {
      console.info("[钉钉 Bridge] 收到事件:", headers.topic, headers.eventType ?? "");
      return answer(frame, { status: "SUCCESS" });
    }
    // The answer must wait for `hear`. If `hear` rejected, no answer would go out and the
    // rejection would be unhandled.
    if (headers.topic === ROBOT_MESSAGES) await hear(data);
    answer(frame, { response: { status: "SUCCESS" } });
  }

  return socket;
}

/**
 * Accepts text or bytes, and needs a string `type` and a record of `headers`. `data` passes
 * unchecked, for its reader to judge.
 */
function readFrame(text: string | Uint8Array): Frame | undefined {
  const frame = readRecord(typeof text === "string" ? text : new TextDecoder().decode(text));
  if (typeof frame?.type !== "string" || !isRecord(frame.headers)) return undefined;
  return { type: frame.type, headers: frame.headers, data: frame.data };
}
