import type { ConversationMessage } from "@riziro/shared/conversations";
import type { FileLine } from "../files/line-batches";

/** What is known of a stored message without reading its text, and where its line lies in the file. */
export interface PlacedMessage {
  id: string;
  parentId: string | null;
  role: ConversationMessage["role"];
  createdAt: number;
  start: number;
  end: number;
  /** The beginning of its text, once somebody has asked for it. */
  preview?: string;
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
  String.raw`^\{"id":${ID},"parentId":(?:null|${ID}),"role":"(user|assistant|system)","createdAt":(\d{1,15}),`,
);
const HEAD_BYTES = 400;

/** Undefined when the line does not begin as this program writes it, or was cut off. */
export function messageInLine({ start, bytes }: FileLine): PlacedMessage | undefined {
  const found = HEAD.exec(bytes.toString("latin1", 0, HEAD_BYTES));
  if (!found || !isClosed(bytes)) return undefined;
  const [, id = "", parentId = null, role, createdAt] = found;
  return {
    id,
    parentId,
    role: role as PlacedMessage["role"],
    createdAt: Number(createdAt),
    start,
    end: start + bytes.length,
  };
}

/** The place of a line of another form, out of the message that it holds. */
export function placeByMessage({ start, bytes }: FileLine, message: ConversationMessage): PlacedMessage {
  const { id, parentId, role, createdAt } = message;
  return { id, parentId, role, createdAt, start, end: start + bytes.length };
}

/** The beginning of a line that was still being written when the program ended. */
export function isCutOff({ bytes }: FileLine): boolean {
  const begin = '{"id":"';
  return begin.startsWith(bytes.toString("latin1", 0, begin.length)) && !isClosed(bytes);
}

function isClosed(bytes: Buffer): boolean {
  return bytes.subarray(-8).toString("latin1").trimEnd().endsWith("}");
}
