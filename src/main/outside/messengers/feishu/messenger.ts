/** What a bot says: texts and cards, in a chat or as the answer to a message. */
import { randomUUID } from "node:crypto";
import { extname } from "node:path";
import type { SentFile } from "../platform";
import { textIn } from "../read-record";
import { createSpeaking, insist } from "../speaking";
import { messageOf, MOST_CHARACTERS, splitWords } from "./plain-words";
import { dataOf, type FeishuService } from "./service";

/** The kinds of files that the platform can preview. */
const FILE_TYPES: Readonly<Record<string, string>> = {
  ".pdf": "pdf",
  ".doc": "doc",
  ".docx": "doc",
  ".xls": "xls",
  ".xlsx": "xls",
  ".ppt": "ppt",
  ".pptx": "ppt",
};

export type Messenger = ReturnType<typeof createMessenger>;

interface MessagePlace {
  chatId: string;
  /**
   * With an id the message goes out as an answer to that one. Without it, or when answering fails
   * for whatever reason, it goes into the chat by itself.
   */
  messageId?: string | undefined;
}

export function createMessenger({ ask }: Pick<FeishuService, "ask">) {
  /** Resolves with the new message's id. Asked again with the same `uuid`, the platform takes it once. */
  async function send(
    { chatId, messageId }: MessagePlace,
    type: "text" | "post" | "interactive" | "image" | "file",
    content: object,
    uuid: string = randomUUID(),
  ): Promise<string> {
    // The content travels as a JSON string inside the JSON body. Both ways of sending share this
    // object, so a create that follows a failed reply carries the same uuid.
    const message = { msg_type: type, content: JSON.stringify(content), uuid };
    const create = () =>
      ask("/open-apis/im/v1/messages", {
        method: "POST",
        query: { receive_id_type: "chat_id" },
        body: { receive_id: chatId, ...message },
      });
    const reply = (id: string) =>
      ask(`/open-apis/im/v1/messages/${encodeURIComponent(id)}/reply`, { method: "POST", body: message });
    // The message may have been taken back.
    const answer = messageId ? await reply(messageId).catch(create) : await create();
    const id = textIn(dataOf(answer), "message_id");
    // An answer without an id counts as a failure, even when the platform did not refuse.
    if (!id) throw new Error("飞书没有确认消息");
    return id;
  }
  return {
    send,
    sendText: createSpeaking(
      MOST_CHARACTERS,
      (chatId, text, uuid) => () => send({ chatId }, ...messageOf(text), uuid),
      splitWords,
    ),
    // Two steps: the bytes are uploaded first, and the key that comes back is what the message
    // then carries.
    async sendFile(chatId: string, { kind, name, bytes }: SentFile): Promise<void> {
      const isImage = kind === "image";
      const form = new FormData();
      // The extension decides in lower case: "Report.PDF" is uploaded as "pdf", while "notes.txt"
      // is not in the table and goes as "stream".
      form.set(`${kind}_type`, isImage ? "message" : (FILE_TYPES[extname(name).toLowerCase()] ?? "stream"));
      if (!isImage) form.set("file_name", name);
      form.set(kind, new Blob([Buffer.from(bytes)]), name);
      const answer = await ask(`/open-apis/im/v1/${kind}s`, { method: "POST", form });
      // The platform uses one name in both places: image_key or file_key is read from the upload's
      // answer and set again in the message's content.
      const key = `${kind}_key`;
      await send({ chatId }, kind, { [key]: textIn(dataOf(answer), key) });
    },
    // The uuid is settled before insist gets the function, so each further try sends the same one
    // and the card cannot appear twice.
    sendCard: (chatId: string, card: object, uuid: string = randomUUID()): Promise<string> =>
      insist(() => send({ chatId }, "interactive", card, uuid)),
  };
}
