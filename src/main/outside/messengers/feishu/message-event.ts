/*
 * Turns a raw event into a message that the rest of the program understands, with its text, files
 * and mentions. The kind of message decides how its content is read; then the placeholders in the
 * text give way to names. Files are not fetched here: each carries a `load` that does so when it
 * is called. Events that lack an id, a chat or a sender, that no user sent, or whose kind is not
 * supported give undefined.
 */
import { isRecord } from "@riziro/shared";
import type { HeardFile, HeardMessage } from "../platform";
import { readRecord, textIn, timeIn } from "../read-record";
import { tellUnreadable } from "../unreadable";
import { picturesInPost, textOfPost, UNREADABLE } from "./content";

export interface Mention {
  /** What stands for it in the text. */
  key: string;
  /**
   * The word "all" stands here when everybody is called.
   */
  openId: string;
  name: string;
}

interface MessageEvent {
  message: HeardMessage;
  mentions: readonly Mention[];
}

export type LoadResource = (messageId: string, key: string, type: HeardFile["kind"]) => Promise<Uint8Array>;

/** Undefined for what no person has said. */
export function readMessageEvent(
  event: unknown,
  { botOpenId, load }: { botOpenId: string | undefined; load: LoadResource },
): MessageEvent | undefined {
  // An event that is no record gives no fields, and so ends in the check for missing ones.
  const { sender, message } = isRecord(event) ? event : {};
  const [id, chatId, kind] = ["message_id", "chat_id", "message_type"].map((name) => textIn(message, name));
  if (!id || !chatId || !isRecord(sender)) {
    console.warn("[飞书 Bridge] 处理消息异常: 缺少必要的字段");
    return undefined;
  }
  // Two bots that answer each other would never end.
  if (textIn(sender, "sender_type") !== "user") return undefined;
  const unreadable = tellUnreadable(UNREADABLE, kind!, "文字、图片、文件、语音和视频");
  // A kind known to be unreadable still becomes a message, with no text and no files, so that the
  // writer can be told. Its content is not looked at.
  const content = unreadable ? { text: "", files: [] } : contentOf(kind!, readRecord(textIn(message, "content")) ?? {});
  if (!content) {
    console.info(`[飞书 Bridge] 跳过不支持的消息类型: ${kind}`);
    return undefined;
  }
  const mentions = mentionsIn(message);
  return {
    mentions,
    message: {
      id,
      chatId,
      senderId: textIn(sender.sender_id, "open_id"),
      record: event,
      sentAt: timeIn(message, "create_time"),
      text: withNames(content.text, mentions, botOpenId).trim(),
      files: content.files.map(({ key, ...file }) => ({ ...file, load: () => load(id, key, file.kind) })),
      unreadable,
      repliesTo: textIn(message, "parent_id") || undefined,
      chatType: textIn(message, "chat_type") || undefined,
    },
  };
}

/**
 * What was said, before names are put in. Files have only their key here; the loader is added by
 * `readMessageEvent`, which knows the message's id.
 */
interface Content {
  text: string;
  files: (Pick<HeardFile, "kind" | "name"> & { key: string })[];
}

function contentOf(kind: string, said: Record<string, unknown>): Content | undefined {
  // Pictures come without a name, so the last 24 characters of the key serve as one.
  const pictures = (keys: string[]) => keys.map((key) => ({ kind: "image" as const, key, name: key.slice(-24) }));
  switch (kind) {
    case "text":
      return { text: textIn(said, "text"), files: [] };
    case "post":
      return { text: textOfPost(said), files: pictures(picturesInPost(said)) };
    case "image":
      // An image without a key leaves an empty list instead of a file that cannot be loaded.
      return { text: "", files: pictures([textIn(said, "image_key")].filter(Boolean)) };
    case "file":
    case "media":
    case "audio": {
      const key = textIn(said, "file_key");
      const name = textIn(said, "file_name") || `${key.slice(-24)}.${kind === "audio" ? "opus" : "mp4"}`;
      // Without a key there is nothing to fetch, and the message is skipped like one of an
      // unsupported kind.
      return key ? { text: "", files: [{ kind: "file", key, name }] } : undefined;
    }
    default:
      return undefined;
  }
}

function mentionsIn(message: unknown): Mention[] {
  const listed = isRecord(message) && Array.isArray(message.mentions) ? message.mentions : [];
  // The id may stand in the mention itself or one level deeper.
  return listed.filter(isRecord).map((mention) => ({
    key: textIn(mention, "key"),
    openId: textIn(mention, "open_id") || textIn(mention.id, "open_id"),
    name: textIn(mention, "name"),
  }));
}

/** The bot itself is not what the message is about. */
function withNames(text: string, mentions: readonly Mention[], botOpenId: string | undefined): string {
  return [...mentions]
    .sort((one, other) => other.key.length - one.key.length)
    .reduce((rest, { key, openId, name }) => {
      // An empty key would match between all characters and scatter the name through the text.
      if (!key) return rest;
      // The name is given by a function because "$&" and the like in a plain replacement have a
      // special meaning. While the bot's id is unknown, its own mention stays in the text as a
      // name.
      return openId === botOpenId ? rest.replaceAll(key, "") : rest.replaceAll(key, () => `@${name}`);
    }, text);
}
