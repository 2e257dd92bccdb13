/** What a bot says: texts and cards, in a chat or as the answer to a message. */
import { randomUUID } from "node:crypto";
import { textIn } from "../read-record";
import { createSpeaking, insist } from "../speaking";
import { dataOf, type FeishuService } from "./service";

const MOST_CHARACTERS = 20_000;

export type Messenger = ReturnType<typeof createMessenger>;

interface MessagePlace {
  chatId: string;
  messageId?: string | undefined;
}

export function createMessenger({ ask }: Pick<FeishuService, "ask">) {
  /** Resolves with the new message's id. Asked again with the same `uuid`, the platform takes it once. */
  async function send(
    { chatId, messageId }: MessagePlace,
    type: "text" | "interactive" | "image",
    content: object,
    uuid: string = randomUUID(),
  ): Promise<string> {
    // The platform's message holds its content as JSON text within the JSON body, so it is
    // serialised here and once more with the body.
    const message = { msg_type: type, content: JSON.stringify(content), uuid };
    const create = () =>
      ask("/open-apis/im/v1/messages", {
        method: "POST",
        query: { receive_id_type: "chat_id" },
        body: { receive_id: chatId, ...message },
      });
    // Any rejection of the reply, whatever its reason, leads on to `create`, which puts the
    // message in the chat without the tie to the other one. Both requests carry the same `uuid`.
    const reply = (id: string) =>
      ask(`/open-apis/im/v1/messages/${encodeURIComponent(id)}/reply`, { method: "POST", body: message });
    // It may have been taken back.
    const answer = messageId ? await reply(messageId).catch(create) : await create();
    // An answer without a message id counts as not sent, even when its code was 0.
    const id = textIn(dataOf(answer), "message_id");
    if (!id) throw new Error("飞书没有确认消息");
    return id;
  }
  return {
    send,
    sendText: createSpeaking(MOST_CHARACTERS, (chatId, text) => {
      // Made outside the returned function, so that repeated calls for the same piece of text
      // carry the same `uuid` and do not post it twice.
      const uuid = randomUUID();
      return () => send({ chatId }, "text", { text }, uuid);
    }),
    async sendPicture(chatId: string, { name, bytes }: { name: string; bytes: Uint8Array }): Promise<void> {
      const form = new FormData();
      form.set("image_type", "message");
      form.set("image", new Blob([Buffer.from(bytes)]), name);
      const answer = await ask("/open-apis/im/v1/images", { method: "POST", form });
      await send({ chatId }, "image", { image_key: textIn(dataOf(answer), "image_key") });
    },
    sendCard(chatId: string, card: object): Promise<string> {
      // One `uuid` for all tries of `insist`, for the same reason as with texts.
      const uuid = randomUUID();
      return insist(() => send({ chatId }, "interactive", card, uuid));
    },
  };
}
