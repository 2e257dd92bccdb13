/*
 * Turns a raw robot message into the shape that chats share, with its webhook and expiry beside
 * it. Required fields are checked first; then the kind decides what is read as text and what as
 * picture codes. Each code becomes a file whose bytes are fetched only when `load` is called.
 */
import { asText, isRecord } from "@riziro/shared";
import { readRecord, textIn, timeIn } from "../read-record";
import type { HeardFile, HeardMessage } from "../platform";
import { tellUnreadable } from "../unreadable";
import type { Download } from "./robot";

const UNREADABLE = { file: "文件", audio: "语音", video: "视频" };

/** Undefined for what is no message to the bot. */
export function readRobotMessage(
  data: unknown,
  download: Download,
): { message: HeardMessage; webhook: URL; until: number } | undefined {
  const sent = readRecord(data);
  const text = (name: string) => textIn(sent, name);
  // `URL.parse` gives null for a blank or malformed address instead of throwing, so the check
  // below can drop the message.
  const webhook = URL.parse(text("sessionWebhook"));
  const [id, chatId, kind] = [text("msgId"), text("conversationId"), text("msgtype")];
  if (!sent || !webhook || !id || !chatId) {
    console.warn("[钉钉 Bridge] 解析消息失败: 缺少必要的字段");
    return undefined;
  }
  const unreadable = tellUnreadable(UNREADABLE, kind, "文字和图片");
  // Unreadable kinds go on with empty content; `contentOf` would give undefined for them and the
  // message would be skipped.
  const content = unreadable ? { text: "", codes: [] } : contentOf(kind, sent);
  if (!content) {
    console.info(`[钉钉 Bridge] 跳过不支持的消息类型: ${kind}`);
    return undefined;
  }
  const files = content.codes.map((code, place): HeardFile => ({
    kind: "image",
    name: `${id.replace(/[^\w-]/g, "")}-${place}`,
    load: () => download(code, text("robotCode") || undefined),
  }));
  // For a chat of two, the reply address keeps this as the person to write to once the webhook has
  // run out.
  const senderId = text("senderStaffId") || text("senderId");
  return {
    webhook,
    until: Number(sent.sessionWebhookExpiredTime) || Infinity,
    message: {
      id,
      chatId,
      senderId,
      senderName: text("senderNick") || undefined,
      text: content.text.trim(),
      files,
      unreadable,
      ...(text("conversationType") === "2" && { chatType: "group", groupName: text("conversationTitle") || undefined }),
      record: sent,
      sentAt: timeIn(sent, "createAt"),
    },
  };
}

function contentOf(kind: string, sent: Record<string, unknown>): { text: string; codes: string[] } | undefined {
  const inside = (name: string) => (isRecord(sent[name]) ? sent[name] : {});
  switch (kind) {
    case "text":
      return { text: textIn(inside("text"), "content"), codes: [] };
    case "picture":
      return { text: "", codes: codesIn(inside("content")) };
    // The list may lie under `content` or under `richText`. Texts are joined without a separator,
    // and pictures keep their order.
    case "richText": {
      const listed = inside("content").richText ?? inside("richText").richText;
      const parts = Array.isArray(listed) ? listed.filter(isRecord) : [];
      return {
        text: parts.map((part) => textIn(part, "text")).join(""),
        codes: parts.flatMap((part) => (part.type === "picture" ? codesIn(part) : [])),
      };
    }
    default:
      return undefined;
  }
}

/**
 * A part without a code gives an empty list, so no file is made that could not be loaded.
 */
const codesIn = (part: Record<string, unknown>) =>
  [asText(part.downloadCode ?? part.pictureDownloadCode)].filter(Boolean);
