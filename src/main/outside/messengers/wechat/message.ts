/*
 * Turns a raw record from the platform into a `HeardMessage`, or into undefined when it lacks its
 * fields, comes from a bot or holds nothing to answer. Words and files are collected from the
 * items first; only when both are missing is a known unreadable kind looked for. The raw record
 * travels along, so that `contextOf` can take the context from it once the message is admitted.
 */
import { asText, isRecord } from "@riziro/shared";
import type { HeardFile, HeardMessage } from "../platform";
import { readRecord, timeIn } from "../read-record";
import { tellUnreadable } from "../unreadable";
import { FROM_BOT } from "./client";
import type { DownloadMedia } from "./media";

const UNREADABLE = { video_item: "视频", voice_item: "没有转成文字的语音" };

/** Undefined for what is no message to the bot. */
export function readMessage(record: unknown, download: DownloadMedia): HeardMessage | undefined {
  const sent = readRecord(record);
  const chatId = asText(sent?.from_user_id);
  if (!sent || !chatId || sent.message_id === undefined) {
    console.warn("[微信 Bridge] 解析消息失败: 缺少必要的字段");
    return undefined;
  }
  if (sent.message_type === FROM_BOT) return undefined;
  // The number alone has more digits than survive its reading.
  const id = [sent.message_id, sent.seq, sent.create_time_ms].filter((part) => part !== undefined).join("-");
  const items = Array.isArray(sent.item_list) ? sent.item_list.filter(isRecord) : [];
  const text = items.map(wordsIn).filter(Boolean).join("\n").trim();
  // Files are not fetched here: `load` downloads when called. The item's place keeps the names of
  // several pictures in one message apart.
  const files = items.flatMap((item, place): HeardFile[] => {
    const load = () => download(item);
    if (isRecord(item.image_item)) return [{ kind: "image", name: `${id.replace(/[^\w-]/g, "")}-${place}`, load }];
    if (!isRecord(item.file_item)) return [];
    return [{ kind: "file", name: asText(item.file_item.file_name) || `微信文件-${place}`, load }];
  });
  const isRead = text !== "" || files.length > 0;
  // The kind is the name of a field that holds a record: `{ type: 5, video_item: {} }` gives
  // `video_item`. A video beside readable text is passed over without a word.
  const kinds = isRead ? [] : items.flatMap((item) => Object.keys(item).filter((name) => isRecord(item[name])));
  const unreadable = kinds
    .map((kind) => tellUnreadable(UNREADABLE, kind, "文字、图片、文件和转成文字的语音"))
    .find(Boolean);
  if (!isRead && !unreadable) {
    console.info("[微信 Bridge] 跳过不支持的消息类型:", items.map(({ type }) => String(type)).join(", "));
    return undefined;
  }
  return {
    id,
    chatId,
    senderId: chatId,
    text,
    sentAt: timeIn(sent, "create_time_ms"),
    files,
    unreadable,
    record: sent,
  };
}

/** The message's context has to come along with every answer. */
export const contextOf = (record: unknown): string => asText(readRecord(record)?.context_token);

/** What was spoken comes with its words. */
function wordsIn({ text_item: written, voice_item: spoken }: Record<string, unknown>): string {
  // A voice item without a transcript gives blank text, and so ends up among the unreadable kinds.
  return asText(isRecord(written) ? written.text : isRecord(spoken) ? spoken.text : undefined);
}
