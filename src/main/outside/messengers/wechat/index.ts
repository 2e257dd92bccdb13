/**
 * WeChat lets an account act as a bot once its owner has scanned a code. Messages are asked for, over and over: each
 * answer names the place from which the next one goes on.
 */
import { setTimeout as wait } from "node:timers/promises";
import { asText, messageOf } from "@riziro/shared";
import type { ConnectingBot, Platform, PlatformBot, PlatformParts } from "../platform";
import { openSealedChats } from "../sealed-chats";
import { createSpeaking, PlatformRefusal } from "../speaking";
import { formOfWeChat } from "./config-file";
import { createClient, LOGIN_EXPIRED, type WeChatClient } from "./client";
import { createMedia } from "./media";
import { contextOf, readMessage } from "./message";
import { logIn } from "./login";
import { WECHAT_ADDRESS, weChatPlaces } from "./places";

const MOST_CHARACTERS = 4000;
const FIRST_PAUSE_MS = 3000;
const LONGEST_PAUSE_MS = 60_000;
const MOST_FAILURES = 5;
const AFTER_EXPIRY_MS = 5000;
const EXPIRED = "微信会话已过期，请重新扫码登录";

/**
 * The address decides which places count as the platform's, and that one check covers both a bot's
 * stored address and its media downloads.
 */
export function createWeChat({ http, secrets, address: tried }: PlatformParts): Platform {
  const address = tried || WECHAT_ADDRESS;
  const { isOurs, mediaAddress } = weChatPlaces(address);
  const download = createMedia({ http, isOurs }, mediaAddress);

  function connect({ credentials, memory }: ConnectingBot): PlatformBot {
    /** What an answer has to bring along. */
    const contexts = openSealedChats({
      memory,
      secrets,
      field: "contexts",
      read: (stored) => asText(stored) || undefined,
    });
    // Shared by `open` and `say`. Each `open` replaces it, so a message still being retried goes
    // out with the new login.
    let client: WeChatClient | undefined;
    let lastNumber = 0;
    /** No longer taken by the platform. Only another login helps. */
    let expiredToken: string | undefined;

    const read = (record: unknown) => readMessage(record, download);
    function newClient(): WeChatClient {
      const { account: botId, secret: token, address: own } = credentials();
      // Requests carry the token, so a stored address outside the platform is refused before
      // anything is sent there.
      if (own && !isOurs(own)) throw new Error("保存的微信服务地址不属于微信，请重新扫码登录");
      return createClient({ http, address: own || address, botId, token });
    }

    return {
      read,
      // Keeps the newest context of the chat, which `say` looks up at every attempt.
      admitted: ({ chatId, record }) => contexts.set(chatId, contextOf(record)),
      say: createSpeaking(MOST_CHARACTERS, (chatId, piece) => {
        // Taken once per piece and outside the returned function, so retries repeat it. It always
        // rises: if the clock still shows 1000 and the last number was 1000, this one is 1001.
        const number = (lastNumber = Math.max(Date.now(), lastNumber + 1));
        return () => {
          client ??= newClient();
          return client.sendText(chatId, piece, { contextToken: contexts.get(chatId) ?? "", number });
        };
      }),
      async open({ hear, lost }) {
        const { account, secret } = credentials();
        // The same token would be turned away again, so this fails until the credentials hold
        // another one.
        if (secret === expiredToken) throw new PlatformRefusal(EXPIRED);
        const mine = (client = newClient());
        const ending = new AbortController();
        const { signal } = ending;
        const stored = memory.read();
        // A cursor belongs to the account it was stored with. After a login with another account
        // the reading starts from the beginning.
        let cursor = stored.account === account && typeof stored.cursor === "string" ? stored.cursor : "";
        function moveTo(next: string): void {
          cursor = next;
          memory.write({ account, cursor });
        }

        /** Resolves with why it cannot go on. */
        async function listen(): Promise<string> {
          // Counts failures in a row, since every answer sets it back to 0. An error code from the
          // platform is an answer too, so it leads to a pause but never to giving up.
          for (let failures = 0; ;) {
            try {
              const news = await mine.getUpdates(cursor, signal);
              failures = 0;
              if (news.errorCode === LOGIN_EXPIRED) {
                // An expiry with a cursor may concern just the place, so the cursor is dropped and
                // the question asked once more. If it comes back with a blank cursor, the token
                // itself is given up.
                if (!cursor) {
                  expiredToken = secret;
                  return EXPIRED;
                }
                console.info("[微信 Bridge] 会话已过期，从头同步");
                moveTo("");
                await wait(AFTER_EXPIRY_MS, undefined, { signal });
              } else if (news.errorCode) {
                console.warn(`[微信 Bridge] 平台没有给出消息: ${news.errorCode} ${news.errorText}`);
                await wait(FIRST_PAUSE_MS, undefined, { signal });
              } else {
                for (const record of news.messages) {
                  const message = read(record);
                  if (message) await hear(message);
                  // A close while a message was being heard stops here, before the cursor moves.
                  // The whole batch then comes again after the next `open`, so `hear` can get a
                  // message twice.
                  signal.throwIfAborted();
                }
                // The place moves on only now, so that messages which a kill interrupts are delivered again.
                if (news.cursor && news.cursor !== cursor) moveTo(news.cursor);
              }
            } catch (error) {
              // An abort also ends up in this catch, and has to leave the loop instead of counting
              // as a failure.
              signal.throwIfAborted();
              failures++;
              console.warn(`[微信 Bridge] 轮询失败 (${failures}): ${messageOf(error)}`);
              if (failures === MOST_FAILURES) {
                return `连续 ${failures} 次轮询失败，已暂停。恢复网络后将自动重连，或手动重新连接。`;
              }
              // Pauses of 3, 6, 12 and 24 seconds; the fifth failure in a row returns above
              // without another.
              const pause = Math.min(FIRST_PAUSE_MS * 2 ** (failures - 1), LONGEST_PAUSE_MS);
              await wait(pause, undefined, { signal });
            }
          }
        }
        // Runs on after `open` has returned. `lost` gets the reason whether listening ended by
        // itself or threw, but the error that `close` causes is not reported.
        listen().then(lost, (error: unknown) => {
          if (!signal.aborted) lost(messageOf(error));
        });
        return { close: () => ending.abort() };
      },
    };
  }

  return {
    source: "wechat",
    mostCharacters: MOST_CHARACTERS,
    waitsForWord: true,
    form: formOfWeChat,
    incomplete: "没有已保存的微信凭证，请先扫码登录",
    titleOfSessions: () => "微信会话",
    connect,
    scan: (parts) => logIn({ http, address }, parts),
  };
}
