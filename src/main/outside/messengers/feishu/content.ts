/** What a message of Feishu says, by its kind. */
import { isRecord } from "@riziro/shared";
import { readRecord, textIn } from "../read-record";

/** What people send, and an agent could make nothing of. */
export const UNREADABLE = {
  interactive: "交互卡片",
  sticker: "表情",
  share_chat: "群名片",
  share_user: "个人名片",
  merge_forward: "合并转发的消息",
  folder: "文件夹",
  location: "位置",
};
const NAMES: Record<string, string> = { ...UNREADABLE, image: "图片", file: "文件", audio: "语音", media: "视频" };

/** One line for people who only look back. */
export function summaryOf(type: string, content: string | undefined): string {
  if (!content) return "[空消息]";
  const said = readRecord(content);
  if (said && type === "text") return textIn(said, "text");
  if (said && type === "post") return textOfPost(said, true) || "[富文本消息]";
  return `[${NAMES[type] ?? type}]`;
}

type Element = Record<string, unknown>;

function paragraphsOf(post: Record<string, unknown>): Element[][] {
  // A post that was written in several languages holds each under its name.
  const body = Array.isArray(post.content) ? post : (Object.values(post).find(isRecord) ?? {});
  const paragraphs = Array.isArray(body.content) ? body.content : [];
  return paragraphs.map((one) => (Array.isArray(one) ? one.filter(isRecord) : []));
}

/** With `isPlain` only what stands there as text. */
export function textOfPost(post: Record<string, unknown>, isPlain = false): string {
  const lines = paragraphsOf(post).map((elements) => elements.map((one) => textOfElement(one, isPlain)).join(""));
  return [textIn(post, "title"), ...lines].filter(Boolean).join("\n");
}

function textOfElement(element: Element, isPlain: boolean): string {
  const { tag } = element;
  const text = textIn(element, "text");
  if (isPlain) return tag === "text" ? text : "";
  switch (tag) {
    case "a":
      return `${text} (${textIn(element, "href")})`;
    case "at":
      // The person's number stands in the list of whom the message mentions.
      return textIn(element, "user_id");
    case "code_block":
      return `\n\`\`\`${textIn(element, "language").toLowerCase()}\n${text}\n\`\`\`\n`;
    default:
      return text;
  }
}

export const picturesInPost = (post: Record<string, unknown>): string[] =>
  paragraphsOf(post)
    .flat()
    .map((element) => (element.tag === "img" ? textIn(element, "image_key") : ""))
    .filter(Boolean);
