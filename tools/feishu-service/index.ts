/**
 * Feishu on this machine, as a bot sees it: a line of binary frames, messages that come again until they are acknowledged,
 * cards that are written anew in their place, groups with their people, and apps that are made by scanning a code.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text as readText } from "node:stream/consumers";
import { WebSocketServer, type WebSocket } from "ws";
import { readFrame, written } from "../../src/main/outside/messengers/feishu/frames";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

type Fields = Record<string, unknown>;

interface FeishuWrittenMessage {
  text?: string;
  pictures?: readonly Uint8Array[];
  file?: { name: string; data: Uint8Array };
  chatId?: string;
  /** The sender's open_id. */
  from?: string;
  /** Whom it calls, by open_id. */
  mentions?: readonly string[];
  /** The message that it answers. */
  repliesTo?: string;
  /** One that was delivered before, to deliver it again. */
  id?: string;
  /** Of several apps in a chat, the one to which it is delivered. */
  to?: string;
}

interface SaidMessage extends Fields {
  message_id: string;
  chat_id: string;
  msg_type: string;
  /** JSON, as it was sent. */
  content: string;
  sender: { id: string; sender_type: "user" | "app" };
  create_time: string;
  parent_id?: string | undefined;
}

interface Group {
  name: string;
  description?: string;
  /** Names by open_id. */
  people: Record<string, string>;
}

export const BOT_OPEN_ID = "ou_bot";
/**
 * The limit counts bytes and includes its own value: exactly 30,000 passes, 30,001 fails.
 * checkCard applies it to cards, and say applies it to posts.
 */
const MOST_CARD_BYTES = 30_000;
const PIECE_BYTES = 1500;

/**
 * Derived from what startFeishuService returns, so a member added there shows up here by itself.
 */
export type FeishuService = Awaited<ReturnType<typeof startFeishuService>>;

export async function startFeishuService(app: { appId: string; appSecret: string }) {
  const apps = new Map([[app.appId, app.appSecret]]);
  const tokens = new Set<string>();
  const files = new Map<string, Uint8Array>();
  const messages: SaidMessage[] = [];
  const cards = new Map<string, { content: Fields; sequence: number }>();
  const groups = new Map<string, Group>();
  // Messages of the bot by the uuid it sent with them, so that a repeated request gets the first
  // message back instead of making a second one.
  const taken = new Map<string, SaidMessage>();
  // By the message_id in the frame headers. An entry stays until it is acknowledged with code 200,
  // and until then its frames go out again over each new line.
  const waiting = new Map<string, { frames: Uint8Array[]; acknowledged: PromiseWithResolvers<void> }>();
  /** Of which app each is. */
  const lines = new Map<WebSocket, string | null>();
  // By device code, what the next poll is told: pending from "begin" on, then the made app once
  // scan has replaced the entry.
  const registrations = new Map<string, Fields>();
  /** The next so many writes to cards fail. */
  let cardFailures = 0;
  let isSilent = false;
  /** By request, how many of the next ones get no answer of the platform. */
  const lost = new Map<string, number>();
  const refused = new Set<string>();
  // Asking uses up one loss, so call it once per request. After lose("poll", 2) two calls give
  // true and the third gives false. Later calls push the number below zero, which does no harm
  // because lose sets the number and does not add to it.
  function isLost(request: string): boolean {
    const left = lost.get(request) ?? 0;
    lost.set(request, left - 1);
    return left > 0;
  }

  // Gives an error the same shape, code and msg, that refuse sends.
  const explain = (error: unknown) => ({ code: 99992402, msg: String(error) });
  const { url, server, close } = await startLoopbackServer(answer, { explain });
  const clientConfig = { PingInterval: 1, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 0 };

  function say(chatId: string, { msg_type, content, uuid }: Fields, parent?: string): Fields {
    const known = taken.get(String(uuid));
    // Stands before the content is parsed or checked, so a repeated uuid gets the first message
    // even if its content differs. The test of uuid itself keeps messages without one apart, since
    // String(undefined) would give them all the same key.
    if (uuid && known) return { code: 0, msg: "success", data: known };
    const given = JSON.parse(String(content)) as { data?: { card_id: string }; image_key?: string; file_key?: string };
    const isSent = msg_type === "image" || msg_type === "file";
    // The type names the field to look in: "image" needs a known image_key, "file" a known
    // file_key. Upload must therefore come before sending.
    if (isSent && !files.has(given[`${msg_type}_key`] ?? "")) throw new Error(`${msg_type}_key is invalid`);
    // A card named by card_id was checked when it was created; one that comes whole inside the
    // message has to be checked here.
    if (msg_type === "interactive" && !given.data?.card_id) checkCard(String(content));
    if (msg_type === "post" && Buffer.byteLength(String(content)) > MOST_CARD_BYTES) throw new Error("too long");
    const message: SaidMessage = {
      message_id: `om_${randomUUID()}`,
      chat_id: chatId,
      msg_type: String(msg_type),
      content: String(content),
      sender: { id: app.appId, sender_type: "app" },
      create_time: String(Date.now()),
      parent_id: parent,
    };
    messages.push(message);
    // Remembered only after all checks have passed, so a message that was turned down can be sent
    // again with the same uuid.
    if (uuid) taken.set(String(uuid), message);
    return { code: 0, msg: "success", data: message };
  }
  // Used for cards within messages, new cards and rewritten ones. It throws before anything is
  // stored, so a bad card changes nothing.
  function checkCard(json: string): Fields {
    // Bytes of UTF-8, not characters: a Chinese character usually takes three, so 10,000 of them
    // alone fill the limit, and the JSON around them counts too.
    if (Buffer.byteLength(json) > MOST_CARD_BYTES) throw new Error("card content exceeds limit");
    // Pictures in markdown must name an uploaded key. "![a](https:..." is turned down,
    // "![a](img_v3_...)" passes.
    if (/!\[[^\]]*\]\(http/.test(json)) throw new Error("invalid image keys");
    return JSON.parse(json) as Fields;
  }
  // A message is read back in another form than it was stored in: content moves from the top into
  // body.
  const listed = ({ content, ...message }: SaidMessage) => ({ ...message, deleted: false, body: { content } });

  // The order matters. Registration comes first because its body is a URL-encoded form that
  // JSON.parse would reject. Opening a line and getting a token come before the token check, since
  // a client has no token yet. Losses and refusals by route come after it, so they concern
  // requests with a valid token.
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? "", url);
    const body = await readText(request);
    const reply = (answer: Fields) => sendJson(response, 200, answer);
    const done = (data: Fields) => reply({ code: 0, msg: "success", data });
    // Goes out with status 400, whereas a wrong app secret is told with status 200 and a code
    // other than 0. A client has to look at the code in both cases.
    const refuse = (code: number, msg: string) => sendJson(response, 400, { code, msg });

    if (pathname === "/oauth/v1/app/registration") {
      const given = new URLSearchParams(body);
      // The action is tested first so that a "begin" does not use up a loss meant for polls.
      if (given.get("action") === "poll" && isLost("poll")) return void response.writeHead(502).end("Bad Gateway");
      const answer = register(given);
      // Waiting counts as an error here: a poll gets 400 with authorization_pending until the code
      // is scanned, then 200 with the app.
      return sendJson(response, answer.error ? 400 : 200, answer);
    }
    const isForm = /^multipart\/form-data; boundary=/.test(request.headers["content-type"] ?? "");
    // Multipart bodies stay as text for the upload routes to match, and a request without a body
    // gives an empty object.
    const given = (body && !isForm ? JSON.parse(body) : {}) as Fields;
    if (pathname === "/callback/ws/endpoint") {
      if (isLost("line")) return void response.writeHead(502).end("Bad Gateway");
      if (apps.get(String(given.AppID)) !== given.AppSecret)
        return reply({ code: 514, msg: "app_id or app_secret is invalid" });
      // Named after the field of the answer, it hides the global URL class within this block. The
      // app in the query is read again when the line opens, and tells deliver whose line it is.
      const URL = `ws://${request.headers.host}/ws/v2?device_id=${randomUUID()}&service_id=7&app=${String(given.AppID)}`;
      return done({ URL, ClientConfig: clientConfig });
    }
    if (pathname === "/open-apis/auth/v3/tenant_access_token/internal") {
      if (apps.get(String(given.app_id)) !== given.app_secret) return reply({ code: 10014, msg: "app secret invalid" });
      const token = `t-${randomUUID()}`;
      tokens.add(token);
      return reply({ code: 0, msg: "ok", tenant_access_token: token, expire: 7200 });
    }
    if (!tokens.has(String(request.headers.authorization).replace("Bearer ", ""))) {
      return refuse(99991663, "Invalid access token for authorization");
    }
    if (pathname === "/open-apis/bot/v3/info/") {
      return reply({ code: 0, msg: "ok", bot: { open_id: BOT_OPEN_ID, app_name: "小助手", activate_status: 2 } });
    }

    // Versions drop out of the path, so "/open-apis/im/v1/messages/om_1/reply" becomes im,
    // messages, om_1 and reply.
    const [area, ...path] = pathname
      .replace(/^\/open-apis\//, "")
      .split("/")
      .filter((part) => !/^v\d$/.test(part));
    // Decoded after the split, so an escaped slash within an id does not make another part.
    const [kind, id = "", part, key = ""] = path.map(decodeURIComponent);
    // The id gives way to ":id", so the example above becomes "POST im/messages/:id/reply". The
    // key of a resource is left out of the route. lose and refuse must be given exactly this
    // spelling.
    const route = `${request.method} ${area}/${kind}${id && "/:id"}${part ? `/${part}` : ""}`;
    // Comes before the switch, so a lost request has no effect: a message that gets this answer
    // was not stored.
    if (isLost(route)) return void response.writeHead(502).end("Bad Gateway");
    if (refused.has(route)) return refuse(230027, "Lack of necessary permissions");
    switch (route) {
      case "POST im/messages":
        return reply(say(String(given.receive_id), given));
      case "POST im/messages/:id/reply": {
        // The answer goes to the chat of the message it answers, whatever the request says about a
        // receiver.
        const answered = messages.find((message) => message.message_id === id);
        return answered ? reply(say(answered.chat_id, given, id)) : refuse(230011, "The message was withdrawn");
      }
      case "POST im/images": {
        if (!isForm || !/name="image_type"\r\n\r\nmessage\r\n[^]*name="image"; filename="/.test(body)) {
          return refuse(234001, "Invalid request param.");
        }
        const image_key = `img_v3_${randomUUID()}`;
        files.set(image_key, Buffer.from(body));
        return done({ image_key });
      }
      case "POST im/files": {
        // The parts must come in this order: file_type with one of these values, then file_name,
        // then file. "[^]*" also matches line breaks, which "." would not.
        const form =
          /name="file_type"\r\n\r\n(opus|mp4|pdf|doc|xls|ppt|stream)\r\n[^]*name="file_name"[^]*name="file"; filename="/;
        if (!isForm || !form.test(body)) return refuse(234001, "Invalid request param.");
        const file_key = `file_v3_${randomUUID()}`;
        files.set(file_key, Buffer.from(body));
        return done({ file_key });
      }
      case "GET im/messages/:id":
        return done({ items: messages.filter((message) => message.message_id === id).map(listed) });
      case "GET im/messages": {
        // end_time is in seconds and create_time in milliseconds. An end_time of 1700000000 keeps
        // messages before 1700000000000 and leaves out one made at exactly that moment. Without it
        // all messages of the chat qualify.
        const before = Number(searchParams.get("end_time") ?? Infinity) * 1000;
        const inChat = messages.filter(
          (message) => message.chat_id === searchParams.get("container_id") && Number(message.create_time) < before,
        );
        // Newest first. toReversed makes a copy, so the shared list keeps its order. page_size has
        // to be given: a missing one becomes 0 and yields no items.
        return done({
          items: inChat
            .toReversed()
            .slice(0, Number(searchParams.get("page_size")))
            .map(listed),
        });
      }
      case "GET im/messages/:id/resources":
        return void response.end(files.get(key));
      case "POST im/chats": {
        const chatId = `oc_${randomUUID()}`;
        const people = (given.user_id_list as string[]).map((openId) => [openId, `${openId} 的名字`]);
        groups.set(chatId, { name: String(given.name), people: Object.fromEntries(people) as Record<string, string> });
        return done({ chat_id: chatId });
      }
      case "GET im/chats/:id": {
        const group = groups.get(id);
        if (!group) return refuse(232006, "Your request specifies a chat_id which is invalid.");
        const { name, description, people } = group;
        return done({ name, description, user_count: String(Object.keys(people).length), bot_count: "1" });
      }
      case "PUT im/chats/:id":
        groups.get(id)!.name = String(given.name);
        return done({});
      case "GET im/chats/:id/members": {
        // An unknown chat has no members here, while asking for the chat itself is refused.
        const people = Object.entries(groups.get(id)?.people ?? {});
        return done({ items: people.map(([member_id, name]) => ({ member_id, member_id_type: "open_id", name })) });
      }
      case "GET contact/users/:id":
        return done({ user: { open_id: id, name: `${id} 的名字` } });
      case "POST cardkit/cards": {
        const cardId = randomUUID();
        // Starting at 0 means that the first rewrite needs a sequence of at least 1.
        cards.set(cardId, { content: checkCard(String(given.data)), sequence: 0 });
        return done({ card_id: cardId });
      }
      case "PUT cardkit/cards/:id": {
        // Fails before the card is touched, so its sequence stays and the same write may be tried
        // again with the same number.
        if (cardFailures > 0) {
          cardFailures--;
          return refuse(300000, "internal error");
        }
        const card = cards.get(id)!;
        // Sequences must rise but may skip: a card at 3 refuses 2 and 3, and takes 4 or 9. Late
        // writes thus cannot replace newer content.
        if (Number(given.sequence) <= card.sequence) return refuse(300317, "sequence number compare failed");
        const content = checkCard((given.card as { data: string }).data);
        cards.set(id, { content, sequence: Number(given.sequence) });
        return done({});
      }
      default:
        return sendJson(response, 404, { code: 404, msg: `${request.method} ${pathname}` });
    }
  }

  /** A person scans a code, and an app is made for them. */
  function register(given: URLSearchParams): Fields {
    const code = given.get("device_code") ?? randomUUID();
    if (given.get("action") === "begin") {
      registrations.set(code, { error: "authorization_pending", error_description: "waiting" });
      const address = `${url}/page/launcher?user_code=ABCD-EFGH`;
      return {
        device_code: code,
        user_code: "ABCD-EFGH",
        verification_uri_complete: address,
        expires_in: 600,
        interval: 1,
      };
    }
    // A poll with an unknown device code is told that it has expired, and it does not create an
    // entry.
    return registrations.get(code) ?? { error: "expired_token", error_description: "expired" };
  }

  // autoPong is off because ws would otherwise answer pings by itself, even while the service is
  // to be silent.
  new WebSocketServer({ server, path: "/ws/v2", autoPong: false }).on("connection", (line, request) => {
    lines.set(line, new URL(request.url ?? "", url).searchParams.get("app"));
    line.on("close", () => lines.delete(line));
    line.on("ping", () => !isSilent && line.pong());
    line.on("message", (data) => {
      const { isControl, headers, payload } = readFrame(data as Buffer);
      if (isControl) {
        // Method 0 marks the pong, whereas events go out with the default of 1. The payload
        // repeats the settings that were given with the address.
        if (headers.type === "ping" && !isSilent) line.send(frame({ type: "pong" }, JSON.stringify(clientConfig), 0));
        return;
      }
      // What is not a control frame is read as the acknowledgement of an event, matched by its
      // message_id.
      const { code } = JSON.parse(Buffer.from(payload).toString()) as { code: number };
      const id = headers.message_id!;
      // Must run before the entry is deleted, as it looks the entry up. Any other code leaves the
      // event waiting, and a second acknowledgement finds nothing and is ignored.
      if (code === 200) waiting.get(id)?.acknowledged.resolve();
      if (code === 200) waiting.delete(id);
    });
    // Events that were delivered while no line was open, or that stayed unacknowledged, arrive
    // here in their old order. A bot may therefore get an event twice with the same message_id.
    for (const { frames } of waiting.values()) for (const one of frames) line.send(one);
  });

  /** To one line, never to all. */
  function deliver(eventId: string, event: Fields, type = "im.message.receive_v1", to?: string): Promise<void> {
    const header = { event_id: eventId, event_type: type, create_time: String(Date.now()), app_id: app.appId };
    const payload = Buffer.from(JSON.stringify({ schema: "2.0", header, event }));
    // A payload of 3,200 bytes makes three frames of 1,500, 1,500 and 200 bytes, with seq 0 to 2.
    // A cut may fall within a character, so the pieces must be joined before they are decoded.
    const sum = Math.ceil(payload.length / PIECE_BYTES);
    const id = randomUUID();
    const frames = Array.from({ length: sum }, (_, seq) =>
      frame(
        { type: "event", message_id: id, sum: String(sum), seq: String(seq), trace_id: randomUUID() },
        payload.subarray(seq * PIECE_BYTES, (seq + 1) * PIECE_BYTES),
      ),
    );
    const acknowledged = Promise.withResolvers<void>();
    // Stored before sending, and even when there is no line to send over, so that the next
    // connection can pick it up.
    waiting.set(id, { frames, acknowledged });
    // Takes the line that has been open longest, among those of the wanted app if one is named.
    const [line] = [...lines].find(([, appId]) => to === undefined || appId === to) ?? [];
    // What is held back by silence is not sent when silence ends; it waits for a new line.
    if (!isSilent) for (const one of frames) line?.send(one);
    return acknowledged.promise;
  }

  // A card sent by card_id is looked up at the time of asking, so later rewrites show. Other
  // messages are read from their own content.
  function drawnIn({ msg_type, content }: SaidMessage): Fields {
    const given = JSON.parse(content) as Fields & { data?: { card_id: string } };
    if (msg_type === "text") return { text: obeyed(String(given.text)) };
    return msg_type === "interactive" && given.data ? cards.get(given.data.card_id)!.content : given;
  }
  const ofBot = (chatId: string) =>
    messages.filter((message) => message.chat_id === chatId && message.sender.sender_type === "app");

  return {
    url,
    groups,
    apps,
    messages,
    lineCount: () => lines.size,
    isWaiting: () => waiting.size > 0,
    /** What the bot has said in a chat, in order: the texts of each message or card, as it is now. */
    answersIn: (chatId: string): string[] => ofBot(chatId).map((message) => textsOf(drawnIn(message)).join("\n")),

    /** Resolves with the message's id when the bot has acknowledged it. */
    async write({ text = "", pictures = [], file, repliesTo, mentions = [], to, ...given }: FeishuWrittenMessage) {
      const { chatId = "oc_direct", from = "ou_1", id = `om_${randomUUID()}` } = given;
      const keep = (data: Uint8Array) => {
        const key = `img_v3_${randomUUID()}`;
        files.set(key, data);
        return key;
      };
      const called = mentions.map((openId, place) => ({ key: `@_user_${place + 1}`, openId }));
      const said = [...called.map(({ key }) => key), text].join(" ").trim();
      // A file wins over pictures and text. One picture without text is an image; several, or one
      // with text, make a post; the rest is text. Only post and text carry the mention keys in
      // their content.
      const [type, content] = file
        ? ["file", { file_key: keep(file.data), file_name: file.name }]
        : pictures.length === 1 && !text
          ? ["image", { image_key: keep(pictures[0]!) }]
          : pictures.length > 0
            ? [
                "post",
                {
                  title: "",
                  content: [
                    [{ tag: "text", text: said }],
                    pictures.map((one) => ({ tag: "img", image_key: keep(one) })),
                  ],
                },
              ]
            : ["text", { text: said }];
      const message: SaidMessage = {
        message_id: id,
        chat_id: chatId,
        msg_type: type as string,
        content: JSON.stringify(content),
        sender: { id: from, sender_type: "user" },
        create_time: String(Date.now()),
        parent_id: repliesTo,
      };
      // A message delivered again under its old id is not listed twice, but its event goes out
      // again, built from what is passed this time.
      if (!messages.some((one) => one.message_id === id)) messages.push(message);
      const { msg_type: message_type, sender: _, ...rest } = message;
      const event = {
        sender: { sender_id: { open_id: from, union_id: `on_${from}` }, sender_type: "user", tenant_key: "tenant" },
        message: {
          ...rest,
          message_type,
          chat_type: groups.has(chatId) ? "group" : "p2p",
          mentions: called.map(({ key, openId }) => ({ key, id: { open_id: openId }, name: `${openId} 的名字` })),
        },
      };
      // Passing undefined picks the default event type. The wait has no time limit: without an
      // acknowledgement write does not resolve.
      await deliver(randomUUID(), event, undefined, to);
      return id;
    },
    deliver,
    /** Such as "GET im/chats/:id", "line" for who opens one, or "poll" for who waits until a code is scanned. */
    lose: (request: string, count = 1) => void lost.set(request, count),
    refuse: (request: string) => void refused.add(request),
    failCards: (count: number) => void (cardFailures = count),
    /** The person has scanned the code. */
    scan(openId = "ou_1", tenant_brand = "feishu"): void {
      const made = { client_id: `cli_${randomUUID().slice(0, 12)}`, client_secret: `made-${randomUUID()}` };
      apps.set(made.client_id, made.client_secret);
      // Takes the code most recently begun, as a Map keeps the order of insertion. So a
      // registration must have begun before scan is called.
      const code = [...registrations.keys()].at(-1)!;
      registrations.set(code, { ...made, user_info: { open_id: openId, tenant_brand } });
    },
    // Cuts the lines without a closing handshake, as a broken network would. Waiting events are
    // kept for the next line.
    dropLines(): void {
      for (const line of lines.keys()) line.terminate();
    },
    /** The lines stay open, and nothing comes over them. */
    setSilent: (next: boolean) => void (isSilent = next),
    close,
  };
}

/**
 * Each header becomes a field 5 of its own, with its name as field 1 and its value as field 2
 * inside.
 */
function frame(headers: Record<string, string>, payload: string | Uint8Array, method = 1): Uint8Array {
  const pairs = Object.entries(headers).map(([key, value]) =>
    written(5, Buffer.concat([written(1, key), written(2, value)])),
  );
  return Buffer.concat([
    written(1, 1),
    written(2, 2),
    written(3, 7),
    written(4, method),
    ...pairs,
    written(8, payload),
  ]);
}

/** A text as people see it: its tags and links do something there. */
const obeyed = (text: string) =>
  text
    .replace(/<at user_id="all">.*?<\/at>/g, "@所有人")
    .replace(/<\/?[bius]>/g, "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1");

/** Everything that a card or a message lets people read, in order. */
function textsOf(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(textsOf);
  if (typeof value !== "object" || value === null) return [];
  // Strings count only under "content" or "text"; where "content" holds a list, as in a post, the
  // search goes on inside. So { title: { content: "A" }, summary: { content: "B" } } gives just
  // "A", and an image message gives nothing.
  return Object.entries(value).flatMap(([name, inside]) => {
    if (name === "summary" || name === "config") return [];
    return (name === "content" || name === "text") && typeof inside === "string" ? [inside] : textsOf(inside);
  });
}
