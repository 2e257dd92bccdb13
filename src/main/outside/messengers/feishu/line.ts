/** The line over which Feishu delivers. An event that is not answered within three seconds comes again. */
import { isRecord } from "@riziro/shared";
import { askService } from "@riziro/desktop/network";
import type { PlatformSite } from "../media";
import type { BotCredentials, BotLine } from "../platform";
import { readRecord, textIn } from "../read-record";
import { PlatformRefusal } from "../speaking";
import { pingFrame, readFrame, type Frame } from "./frames";
import { dataOf, FeishuRefusal, homeOf, readAnswer } from "./service";

/**
 * What `openLine` needs from its caller. The confirmation waits for `hear`, so slow work in it can
 * bring the event a second time.
 */
interface LineHearing {
  /** Never rejects. Resolves when the event is safe. */
  hear(event: Record<string, unknown>): Promise<void>;
  lost(): void;
}

const USUAL_PING_S = 120;
const LONGEST_PING_S = 3600;
const MOST_PIECES = 64;
/**
 * Beyond this many incomplete events the oldest is given up, so that pieces which never arrive do
 * not pile up.
 */
const MOST_UNFINISHED = 20;

/**
 * Asks for a socket address with the app's credentials, opens the socket there and keeps it alive
 * with pings. Rejects when any of this fails; once it is open, only `lost` tells of its end.
 */
export async function openLine(
  site: PlatformSite,
  credentials: BotCredentials,
  { hear, lost }: LineHearing,
): Promise<BotLine> {
  const { http, isOurs } = site;
  const { account: AppID, secret: AppSecret } = credentials;
  const request = {
    url: `${homeOf(site, credentials)}/callback/ws/endpoint`,
    method: "POST",
    headers: { "content-type": "application/json", locale: "zh" },
    body: JSON.stringify({ AppID, AppSecret }),
  } as const;
  const answer = await askService(http, request, [AppSecret]);
  let data: Record<string, unknown>;
  try {
    data = dataOf(readAnswer(answer));
  } catch (error) {
    // A refusal becomes one that the rest of the program knows. Other errors pass through, so a
    // network that is away does not look like a rejected app.
    if (!(error instanceof FeishuRefusal)) throw error;
    throw new PlatformRefusal(`飞书没有接受这个应用: ${error.message}`, { cause: error });
  }
  // `URL.parse` gives null for a broken address instead of throwing. The address comes from an
  // answer, so it must also lie within the platform's own places.
  const url = URL.parse(textIn(data, "URL"));
  if (!url || !isOurs(url)) throw new Error("飞书没有给出可用的连接地址");

  const pieces = createPieces();
  let ping: NodeJS.Timeout | undefined;
  const socket = await http.openSocket({
    url: url.href,
    hear: (bytes) => void take(bytes),
    lost() {
      clearInterval(ping);
      lost();
    },
  });
  // The number stands in the address itself and has to go back in each ping; 0 is sent when it is
  // missing.
  const serviceId = Number(url.searchParams.get("service_id")) || 0;
  // Replaces the running timer, so that there is never more than one. An interval of 90 is used as
  // it is, while 0, 7200 or no number at all gives 120.
  const pingEvery = (config: unknown) => {
    const wanted = Number(isRecord(config) ? config.PingInterval : 0);
    // A timer that is asked for too much fires without a pause.
    const seconds = wanted >= 1 && wanted <= LONGEST_PING_S ? wanted : USUAL_PING_S;
    clearInterval(ping);
    // `unref` keeps the timer from holding the process open by itself.
    ping = setInterval(() => socket.send(pingFrame(serviceId)), seconds * 1000).unref();
  };
  pingEvery(data.ClientConfig);

  // Reads a frame, hands on the event and confirms it. Nobody awaits this, so errors in reading
  // are caught here.
  async function take(bytes: string | Uint8Array): Promise<void> {
    let frame: Frame;
    let event: Record<string, unknown> | undefined;
    try {
      frame = readFrame(typeof bytes === "string" ? Buffer.from(bytes) : bytes);
      if (frame.isControl) {
        const config = frame.headers.type === "pong" ? readRecord(new TextDecoder().decode(frame.payload)) : undefined;
        // A pong can bring a new interval. Control frames are not confirmed.
        return config?.PingInterval ? pingEvery(config) : undefined;
      }
      // Earlier pieces get no answer; the confirmation goes out once, on the frame that completes
      // the event.
      const whole = pieces.add(frame);
      if (!whole) return;
      event = frame.headers.type === "event" ? readRecord(new TextDecoder().decode(whole)) : undefined;
    } catch (error) {
      // A frame that cannot be read is not confirmed either.
      return console.warn("[飞书 Bridge] 处理消息异常:", error);
    }
    // The order matters: confirmed first, an event would be lost if the program stopped before it
    // was stored.
    if (event) await hear(event);
    socket.send(frame.withPayload('{"code":200}'));
  }

  return {
    close() {
      clearInterval(ping);
      socket.close();
    },
  };
}

/** A long event comes in pieces, in any order. */
function createPieces() {
  // By message id, a list with a place for each piece, undefined until it arrives.
  const unfinished = new Map<string, (Uint8Array | undefined)[]>();
  return {
    /** The whole, with its last piece. */
    add({ headers, payload }: Frame): Uint8Array | undefined {
      const [sum, seq] = [Number(headers.sum ?? 1), Number(headers.seq ?? 0)];
      if (sum <= 1) return payload;
      const id = headers.message_id ?? "";
      // Written as a negation so that NaN is refused too, for each comparison with it is false.
      // Places count from 0, so 3 of 3 is out of range.
      if (!(sum <= MOST_PIECES && seq >= 0 && seq < sum)) throw new Error(`消息分片无效: ${seq}/${sum}`);
      const all = unfinished.get(id) ?? Array.from<undefined>({ length: sum });
      all[seq] = payload;
      unfinished.set(id, all);
      // A map keeps the order in which ids were first added, so its first key is the oldest.
      if (unfinished.size > MOST_UNFINISHED) unfinished.delete(unfinished.keys().next().value!);
      // A piece that came twice only fills its own place again and does not complete the event.
      if (all.includes(undefined)) return undefined;
      unfinished.delete(id);
      return Buffer.concat(all as Uint8Array[]);
    },
  };
}
