/**
 * DingTalk on this machine, as a bot sees it: lines that are opened with a ticket, messages that come again until they are
 * acknowledged, addresses for answers, and pictures behind a token.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { WebSocketServer, type WebSocket } from "ws";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

/**
 * Serves twice: a line subscribes to this topic to get messages, and each message frame carries it
 * in its headers.
 */
const ROBOT_MESSAGES = "/v1.0/im/bot/messages/get";

/**
 * Which fields are given decides the kind of message that `write` builds; the rest have defaults
 * there.
 */
interface WrittenMessage {
  text?: string;
  pictures?: readonly Uint8Array[];
  /** The name of one that is sent by itself. */
  file?: string;
  chatId?: string;
  /** As their company knows them. */
  from?: string;
  /** One that was delivered before, to deliver it again. */
  id?: string;
}

/**
 * Kept in `waiting` until the bot answers its frame. The frame is stored as finished text, so a
 * repeat on a new line carries the same `messageId` as the first attempt.
 */
interface Delivery {
  /**
   * The id of the message as the bot reads it in the data, not the `messageId` under which the
   * delivery is kept.
   */
  id: string;
  frame: string;
  acknowledged: PromiseWithResolvers<void>;
}

export type DingTalkService = Awaited<ReturnType<typeof startDingTalkService>>;

/**
 * All state lives in this call, so two services started in one process share no tickets, tokens or
 * messages.
 */
export async function startDingTalkService({ clientId, clientSecret }: { clientId: string; clientSecret: string }) {
  // The topics that were asked for with each ticket. An entry lasts from the opening request to
  // the connection that uses it up.
  const tickets = new Map<string, string[]>();
  const tokens = new Set<string>();
  const files = new Map<string, Uint8Array>();
  /** What was said in each chat, in order. */
  const answers: { chatId: string; text: string }[] = [];
  // Keyed by the frame's `messageId`. A Map keeps insertion order, so a new line hears the waiting
  // messages in the order they were written.
  const waiting = new Map<string, Delivery>();
  const lines = new Set<{ socket: WebSocket; topics: string[] }>();
  /** By person, where they write to the bot alone. */
  const chatOf = new Map<string, string>();
  // 5,400,000 ms are 90 minutes. The limit is written into each address, so a change affects only
  // messages written after it.
  let addressHoldsMs = 5_400_000;
  let isSilent = false;
  let answerFailures = 0;
  let drops = false;
  let openings = 0;

  const explain = () => ({ code: "invalidParameter", message: "bad request" });
  const { host, url, server, close } = await startLoopbackServer(answer, { explain });
  // Starts as the server's own host and becomes the `Host` header of the latest opening request.
  // Addresses for answers are built from it, so a bot that comes through a proxy answers through
  // it too.
  let address = host;

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A request holds only a path, so the server's address is needed as a base to parse it. The
    // last segment is the download code when a picture is fetched.
    const { pathname, searchParams } = new URL(request.url ?? "", url);
    const name = pathname.split("/").at(-1)!;
    // Comes before the body is parsed, because a download has no JSON to read. A name that is not
    // known gets an empty answer.
    if (request.method === "GET") return void response.end(files.get(name));
    const body = JSON.parse(await text(request)) as Record<string, unknown>;
    const refuse = (code: string) => sendJson(response, 401, { code, message: `${code}: ${JSON.stringify(body)}` });

    switch (pathname) {
      case "/v1.0/gateway/connections/open": {
        if (body.clientId !== clientId || body.clientSecret !== clientSecret) return refuse("authFailed");
        const ticket = randomUUID();
        tickets.set(
          ticket,
          (body.subscriptions as { topic: string }[]).map(({ topic }) => topic),
        );
        // Answers take the way by which the bot has come.
        address = String(request.headers.host);
        return sendJson(response, 200, { endpoint: `ws://${address}/connect`, ticket });
      }
      case "/v1.0/oauth2/accessToken": {
        // The same pair as for opening a line, under other names.
        if (body.appKey !== clientId || body.appSecret !== clientSecret) return refuse("authFailed");
        const accessToken = randomUUID();
        tokens.add(accessToken);
        return sendJson(response, 200, { accessToken, expireIn: 7200 });
      }
      case "/v1.0/robot/messageFiles/download": {
        if (!tokens.has(String(request.headers["x-acs-dingtalk-access-token"]))) return refuse("invalidToken");
        // The download code becomes the last segment of the address, which is the key under which
        // `write` stored the picture.
        return sendJson(response, 200, { downloadUrl: `${url}/files/${String(body.downloadCode)}` });
      }
      case "/v1.0/robot/oToMessages/batchSend":
      case "/v1.0/robot/groupMessages/send": {
        if (!tokens.has(String(request.headers["x-acs-dingtalk-access-token"]))) return refuse("invalidToken");
        // `msgParam` is JSON text inside the JSON body, so it is parsed a second time.
        const { content } = JSON.parse(String(body.msgParam)) as { content: string };
        const people = (body.userIds as string[] | undefined) ?? [];
        // A group message names its conversation. One to persons names staff ids, which `chatOf`
        // turns into chats: after `staff-1` has written in `cid-1`, an answer to `staff-1` is
        // recorded under `cid-1`. Two persons give two entries.
        const chats = body.openConversationId ? [String(body.openConversationId)] : people.map((id) => chatOf.get(id)!);
        for (const chatId of chats) answers.push({ chatId, text: content });
        return sendJson(response, 200, { processQueryKey: randomUUID() });
      }
      case "/robot/sendBySession": {
        // The limit travels in the address itself. Without `until` the number is 0, so such a
        // request counts as expired. The refusal comes with HTTP status 200, and a bot has to read
        // `errcode` to notice it.
        if (Date.now() > Number(searchParams.get("until")))
          return sendJson(response, 200, { errcode: 300001, errmsg: "session expired" });
        // Cuts the connection without a reply and uses up one failure. After `failAnswers(2)` two
        // attempts break off and the third is recorded; expired attempts do not count, as they
        // return earlier.
        if (answerFailures > 0) {
          answerFailures--;
          return void response.destroy();
        }
        const { content } = body.text as { content: string };
        answers.push({ chatId: searchParams.get("session")!, text: content });
        return sendJson(response, 200, { errcode: 0, errmsg: "ok" });
      }
      default:
        return sendJson(response, 404, { code: "notFound", message: pathname });
    }
  }

  const ticketOf = ({ url: path = "" }: IncomingMessage) => new URL(path, url).searchParams.get("ticket") ?? "";
  const isWelcome = ({ req }: { req: IncomingMessage }) => tickets.has(ticketOf(req));
  // `autoPong` is off so that the ping handler below can withhold its pong while the service is
  // silent. `verifyClient` turns away an unknown ticket before a socket is opened.
  new WebSocketServer({ server, autoPong: false, verifyClient: isWelcome }).on("connection", (opened, request) => {
    const ticket = ticketOf(request);
    // The topics have to be read before the ticket is deleted. The deletion makes a ticket good
    // for one connection, so a bot that comes back must ask for a new one.
    const line = { socket: opened, topics: tickets.get(ticket)! };
    tickets.delete(ticket);
    lines.add(line);
    openings++;
    if (drops) setTimeout(() => opened.close(), 20);
    opened.on("close", () => lines.delete(line));
    opened.on("ping", () => !isSilent && opened.pong());
    opened.on("message", (data) => {
      const { headers, code } = JSON.parse(String(data)) as { headers: { messageId: string }; code: number };
      // Any answer takes the frame out of `waiting`, so it is not repeated, but only code 200
      // resolves the `write` that sent it. Answers to system frames find no delivery and change
      // nothing.
      const delivery = waiting.get(headers.messageId);
      waiting.delete(headers.messageId);
      if (code === 200) delivery?.acknowledged.resolve();
    });
    // Whatever is still unanswered comes again on a new line, which is how messages survive a
    // dropped connection.
    if (line.topics.includes(ROBOT_MESSAGES)) for (const { frame } of waiting.values()) opened.send(frame);
  });

  /** To one line of those that asked for messages, never to all. */
  function deliver(frame: string): void {
    // Picks the line that has been open longest. With none, the frame simply stays in `waiting`
    // until a suitable line opens.
    const line = [...lines].find(({ topics }) => topics.includes(ROBOT_MESSAGES));
    if (!isSilent) line?.socket.send(frame);
  }
  // Goes to all open lines whatever their topics, and is not kept in `waiting`, so it does not
  // come again.
  function system(topic: string): void {
    const frame = { specVersion: "1.0", type: "SYSTEM", headers: { topic, messageId: randomUUID() }, data: "{}" };
    for (const { socket } of lines) socket.send(JSON.stringify(frame));
  }

  return {
    url,
    answers,
    answersIn: (chatId: string) => answers.filter((one) => one.chatId === chatId).map((one) => one.text),
    /** How many lines hear messages. */
    lineCount: () => [...lines].filter(({ topics }) => topics.includes(ROBOT_MESSAGES)).length,
    isWaiting: () => waiting.size > 0,
    /** The next answers break off. */
    failAnswers: (count: number) => void (answerFailures = count),
    /** How long the addresses hold that come with messages. */
    setAddressHolds: (ms: number) => void (addressHoldsMs = ms),
    /** Each line is dropped as soon as it is open. */
    setDropping: (next: boolean) => void (drops = next),
    // Counts connections since the start, closed ones included, whereas `lineCount` tells only of
    // those open now.
    openings: () => openings,

    /** Resolves with the message's id when the bot has acknowledged it. */
    async write({
      text: content,
      pictures = [],
      file,
      chatId = "cid-1",
      from = "staff-1",
      id = `msg${randomUUID()}`,
    }: WrittenMessage) {
      // Each picture gets a code of its own, which is both its key in `files` and the
      // `downloadCode` in the message.
      const codes = pictures.map((picture) => {
        const code = randomUUID();
        files.set(code, picture);
        return code;
      });
      // The first match wins: a file by itself, then plain text when there are no pictures, then a
      // single picture without text, and rich text for the rest. "Hi" with two pictures makes
      // three rich parts; two pictures without text make three as well, the first an empty text.
      const kind = file
        ? { msgtype: "file", content: { fileName: file, fileId: randomUUID(), downloadCode: randomUUID() } }
        : codes.length === 0
          ? { msgtype: "text", text: { content: ` ${content}` } }
          : content === undefined && codes.length === 1
            ? { msgtype: "picture", content: { downloadCode: codes[0] } }
            : {
                msgtype: "richText",
                content: {
                  richText: [
                    { text: content ?? "" },
                    ...codes.map((downloadCode) => ({ type: "picture", downloadCode })),
                  ],
                },
              };
      // Set before delivery, so a bot that answers the person directly finds the chat. The latest
      // chat a person wrote in replaces the earlier one.
      chatOf.set(from, chatId);
      const until = Date.now() + addressHoldsMs;
      const data = {
        conversationId: chatId,
        msgId: id,
        senderStaffId: from,
        senderId: `$:LWCP:${from}`,
        senderNick: `${from} 的昵称`,
        conversationType: "1",
        robotCode: clientId,
        createAt: Date.now(),
        ...kind,
        sessionWebhook: `http://${address}/robot/sendBySession?session=${encodeURIComponent(chatId)}&until=${until}`,
        sessionWebhookExpiredTime: until,
      };
      // New for each delivery, even when the caller passes an `id` again. A message delivered
      // twice thus has two `messageId`s but one `msgId`, by which a bot can tell that it is the
      // same.
      const messageId = randomUUID();
      const headers = { topic: ROBOT_MESSAGES, messageId, contentType: "application/json" };
      // `data` is JSON text within the JSON frame, so the bot has to parse twice.
      const frame = JSON.stringify({ specVersion: "1.0", type: "CALLBACK", headers, data: JSON.stringify(data) });
      const acknowledged = Promise.withResolvers<void>();
      // Stored before it is sent, so the acknowledgement finds it, and so a line that opens later
      // can still receive it.
      waiting.set(messageId, { id, frame, acknowledged });
      deliver(frame);
      // Has no time limit: if no line is open or the service is silent, this waits until some line
      // acknowledges the frame with 200.
      await acknowledged.promise;
      return id;
    },
    /** The service asks the bots to come again, and delivers nothing more over their lines. */
    disconnect: () => system("disconnect"),
    ping: () => system("ping"),
    /** The lines stay open, and nothing comes over them. */
    setSilent: (next: boolean) => void (isSilent = next),
    close,
  };
}
