/**
 * WeChat on this machine, as a bot sees it: a code that is scanned, questions that are held until there is a message,
 * answers that belong to one, and media that lie encrypted.
 */
import { createCipheriv, randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

/**
 * How long a question for updates stays open when there is nothing new; then it is answered with
 * an empty list.
 */
const HELD_MS = 2000;

interface WrittenMessage {
  text?: string;
  pictures?: readonly Uint8Array[];
  files?: readonly { name: string; data: Uint8Array }[];
  from?: string;
}

export type WeChatService = Awaited<ReturnType<typeof startWeChatService>>;

export async function startWeChatService() {
  // Insertion order counts: setCode takes the last key as the newest code.
  const codes = new Map<string, { status: string; owner?: string }>();
  const media = new Map<string, Uint8Array>();
  // Only ever appended to, because a client's cursor is a count of the messages it has already
  // had.
  const messages: object[] = [];
  /** By the token with which an answer belongs to a message. */
  const contexts = new Map<string, string>();
  const answers: { chatId: string; text: string }[] = [];
  // One resolver for each question now held open.
  const news = new Set<() => void>();
  // Undefined means no login. Each status request for a confirmed code sets a new token, and the
  // earlier one is refused from then on.
  let token: string | undefined;
  let asking = 0;
  let failure: number | undefined;

  const explain = (error: unknown) => ({ errmsg: String(error) });
  const { url, close } = await startLoopbackServer(answer, { explain });

  // Resolves on news or after HELD_MS, whichever comes first, and does not say which. Either way
  // the timer and the resolver are removed.
  function nextNews(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, HELD_MS);
    news.add(resolve);
    return promise.finally(() => {
      clearTimeout(timer);
      news.delete(resolve);
    });
  }
  const tellNews = () => news.forEach((tell) => tell());

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? "", url);
    // Needs no login; the bytes go out still encrypted, and the key travels only in the message.
    if (pathname === "/c2c/download") return void response.end(media.get(searchParams.get("encrypted_query_param")!));
    if (pathname === "/ilink/bot/get_bot_qrcode") {
      const qrcode = randomUUID();
      codes.set(qrcode, { status: "wait" });
      return sendJson(response, 200, { ret: 0, qrcode, qrcode_img_content: `${url}/scan/${qrcode}` });
    }
    if (pathname === "/ilink/bot/get_qrcode_status") {
      const { status, owner } = codes.get(searchParams.get("qrcode")!)!;
      if (status !== "confirmed") return sendJson(response, 200, { ret: 0, status });
      token = `wx-token-${randomUUID()}`;
      const login = {
        bot_token: token,
        ilink_bot_id: "bot@im.bot",
        baseurl: `http://${request.headers.host}`,
        ilink_user_id: owner,
      };
      return sendJson(response, 200, { ret: 0, status, ...login });
    }

    const body = JSON.parse(await text(request)) as Record<string, unknown>;
    // Comes after the routes for codes and downloads, so a set failure leaves those working.
    if (failure) return sendJson(response, failure, { errmsg: "unavailable" });
    const { authorization, authorizationtype, "x-wechat-uin": uin } = request.headers;
    if (authorizationtype !== "ilink_bot_token" || !uin) return sendJson(response, 400, { errmsg: "bad headers" });
    if (!token || authorization !== `Bearer ${token}`) {
      return sendJson(response, 200, { ret: -1, errcode: -14, errmsg: "session timeout" });
    }
    switch (pathname) {
      case "/ilink/bot/getupdates": {
        // The cursor is the number of messages already seen. With three stored, "2" returns the
        // third alone and hands back "3"; an empty or missing cursor starts from the first.
        const from = Number(body.get_updates_buf || 0);
        asking++;
        if (messages.length <= from) await nextNews();
        asking--;
        // The login may have ended during the wait, so the check from above is made again.
        if (!token) return sendJson(response, 200, { ret: -1, errcode: -14, errmsg: "session timeout" });
        return sendJson(response, 200, {
          ret: 0,
          msgs: messages.slice(from),
          get_updates_buf: String(messages.length),
        });
      }
      case "/ilink/bot/sendmessage": {
        const {
          to_user_id: chatId,
          context_token,
          item_list,
        } = body.msg as {
          to_user_id: string;
          context_token: string;
          item_list: { text_item: { text: string } }[];
        };
        // The token must come from a message of this same chat, otherwise the answer is refused
        // and not recorded.
        if (contexts.get(context_token) !== chatId) {
          return sendJson(response, 200, { ret: -2, errcode: -2, errmsg: "bad context" });
        }
        answers.push({ chatId, text: item_list[0]!.text_item.text });
        return sendJson(response, 200, { ret: 0 });
      }
      default:
        return sendJson(response, 404, { errmsg: pathname });
    }
  }

  // Encrypts under a fresh key and stores the result by a random id. ECB takes no initialisation
  // vector, hence null, and padding fills the last block: 20 bytes become 32.
  function put(data: Uint8Array) {
    const key = randomBytes(16);
    const cipher = createCipheriv("aes-128-ecb", key, null);
    const encrypt_query_param = randomUUID();
    media.set(encrypt_query_param, Buffer.concat([cipher.update(data), cipher.final()]));
    return { key, encrypt_query_param };
  }

  return {
    url,
    answersIn: (chatId: string) => answers.filter((one) => one.chatId === chatId).map((one) => one.text),
    // True only while a question is held, since one that finds messages waiting is counted up and
    // down in the same step.
    isAsked: () => asking > 0,
    /** Of the newest code. */
    setCode(status: "scaned" | "expired" | "confirmed", owner = "wx-owner"): void {
      // Setting an existing key keeps its place in the map, so the newest code stays last through
      // several changes of status.
      codes.set([...codes.keys()].at(-1)!, { status, owner });
    },
    /** The platform takes the login no longer. */
    endLogin(): void {
      token = undefined;
      // Wakes held questions so that they report the timeout at once, not after HELD_MS.
      tellNews();
    },
    /** Only who answers a new message is heard from now on. */
    forgetContexts: () => contexts.clear(),
    /** Every question gets this status, or with none its answer. */
    setFailure: (status?: number) => void (failure = status),
    write({ text: content, pictures = [], files = [], from = "wx-owner" }: WrittenMessage): void {
      // Each message gets its own token, which stays valid for any number of answers until the
      // contexts are cleared.
      const context_token = randomUUID();
      contexts.set(context_token, from);
      const pictureItems = pictures.map((picture) => {
        const { key, encrypt_query_param } = put(picture);
        return { type: 2, image_item: { aeskey: key.toString("hex"), media: { encrypt_query_param } } };
      });
      const fileItems = files.map(({ name: file_name, data }) => {
        const { key, encrypt_query_param } = put(data);
        // Base64 of the hex text, not of the raw key: 16 bytes become 32 hex digits, then 44
        // characters. Pictures carry the plain hex instead.
        const aes_key = Buffer.from(key.toString("hex")).toString("base64");
        return { type: 4, file_item: { file_name, media: { encrypt_query_param, aes_key } } };
      });
      // An empty string still makes a text item; only undefined leaves it out.
      const textItems = content === undefined ? [] : [{ type: 1, text_item: { text: content } }];
      // Both numbers use the length before the push, so the first message has seq 1 and id 7000.
      messages.push({
        seq: messages.length + 1,
        message_id: 7000 + messages.length,
        from_user_id: from,
        to_user_id: "bot@im.bot",
        create_time_ms: Date.now(),
        message_type: 1,
        message_state: 2,
        context_token,
        item_list: [...textItems, ...pictureItems, ...fileItems],
      });
      tellNews();
    },
    close,
  };
}
