import type { ConversationMessage } from "@riziro/shared/conversations";
import type { FileLine } from "../files/line-batches";

/** What is known of a stored message without reading its text, and where its line lies in the file. */
export interface PlacedMessage {
  id: string;
  parentId: string | null;
  role: ConversationMessage["role"];
  createdAt: number;
  preview: string;
  start: number;
  end: number;
}

/**
 * A message as it is written: what places it in the tree stands first. So the tree of a long conversation is known
 * without reading its texts, and a line that is damaged further on still holds its place.
 */
export function storedForm({ id, parentId, role, createdAt, content, ...rest }: ConversationMessage) {
  return { id, parentId, role, createdAt, content, ...rest };
}

const ID = String.raw`"([ !#-[\]-~]+)"`;
const HEAD = new RegExp(
  String.raw`^\{"id":${ID},"parentId":(?:null|${ID}),"role":"(user|assistant|system)","createdAt":(\d{1,15}),"content":"`,
);
const HEAD_BYTES = 400;
const PREVIEW_LENGTH = 100;
/** The beginning of a text in JSON, where up to six bytes stand for one character. */
const TEXT = new RegExp(String.raw`^(?:[^"\\\p{Cc}]|\\u[\da-f]{4}|\\["\\/bfnrt]){0,${PREVIEW_LENGTH}}`, "iu");

/** Undefined when the line does not begin as this program writes it, or was cut off. */
export function placeOf({ start, bytes }: FileLine): PlacedMessage | undefined {
  const found = HEAD.exec(bytes.toString("latin1", 0, HEAD_BYTES));
  if (!found || !isClosed(bytes)) return undefined;
  const [{ length }, id = "", parentId = null, role, createdAt] = found;
  const [text] = TEXT.exec(bytes.toString("utf8", length, length + 6 * PREVIEW_LENGTH)) ?? [""];
  return {
    id,
    parentId,
    role: role as PlacedMessage["role"],
    createdAt: Number(createdAt),
    preview: JSON.parse(`"${text}"`) as string,
    start,
    end: start + bytes.length,
  };
}

/** The same for a line of another form, out of the message that it holds. */
export function placeByMessage({ start, bytes }: FileLine, message: ConversationMessage): PlacedMessage {
  const { id, parentId, role, createdAt, content } = message;
  // A copy: a piece of a text would keep all of it in memory.
  const preview = Buffer.from(content.slice(0, PREVIEW_LENGTH), "utf16le").toString("utf16le");
  return { id, parentId, role, createdAt, preview, start, end: start + bytes.length };
}

/** The beginning of a line that was still being written when the program ended. */
export function isCutOff({ bytes }: FileLine): boolean {
  const begin = '{"id":"';
  return begin.startsWith(bytes.toString("latin1", 0, begin.length)) && !isClosed(bytes);
}

function isClosed(bytes: Buffer): boolean {
  return bytes.subarray(-8).toString("latin1").trimEnd().endsWith("}");
}
