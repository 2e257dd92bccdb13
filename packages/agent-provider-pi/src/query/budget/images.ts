import type { ImageContent, TextContent } from "@earendil-works/pi-ai";
import type { ContextMessage } from ".";
import type { PiLibrary } from "../../library/load";

interface ImageLevel {
  maxSide: number;
  quality: number;
  maxBase64Bytes: number;
}

type Transcoded = Pick<ImageContent, "data" | "mimeType"> & { wasResized?: boolean };
/** Null for what is no picture that can be drawn. */
export type TranscodeImage = (image: ImageContent, level: ImageLevel) => Promise<Transcoded | null>;

type Block = TextContent | ImageContent;

/** One image of the context, and what is sent for it: nothing once it is dropped. */
interface Slot {
  source: ImageContent;
  isOfTool: boolean;
  /** The model has not seen it yet: its tools have just answered. */
  isNew: boolean;
  sent: ImageContent | undefined;
}

const MOST_IMAGES = 6;
const IMAGES_AFTER_CUT = 3;
const MOST_DATA = 6 * 1024 * 1024;
const DATA_AFTER_CUT = 3 * 1024 * 1024;
const FIRST: ImageLevel = { maxSide: 1600, quality: 82, maxBase64Bytes: 1_500_000 };
const SECOND: ImageLevel = { maxSide: 1024, quality: 70, maxBase64Bytes: 300_000 };
const LAST_RESORT: ImageLevel = { maxSide: 800, quality: 60, maxBase64Bytes: 300_000 };

const OMITTED = "[Riziro context budget: 已省略较早的工具图片以节省上下文；如需查看，请重新调用对应工具。]";
const UNUSABLE =
  "[图像内容不可用：工具返回的图像是空的或已损坏，已从发送给模型的上下文中移除。请改用文本方式获取信息（例如 BrowserObserve）。]";

/** The library does it in a worker. */
export const createImageTranscoder =
  (pi: Pick<PiLibrary, "resizeImage">): TranscodeImage =>
  ({ data, mimeType }, { maxSide, quality, maxBase64Bytes }) =>
    pi.resizeImage(Buffer.from(data, "base64"), mimeType || "image/png", {
      maxWidth: maxSide,
      maxHeight: maxSide,
      jpegQuality: quality,
      maxBytes: maxBase64Bytes,
    });

/** By the image as the tool returned it. It outlives a query, as the session's messages do. */
const transcoded = new WeakMap<ImageContent, Map<ImageLevel, ImageContent>>();

export function createImageBudget(transcode: TranscodeImage) {
  async function shrink(slot: Slot, level: ImageLevel): Promise<void> {
    const { source, isOfTool } = slot;
    const known = transcoded.get(source) ?? new Map<ImageLevel, ImageContent>();
    transcoded.set(source, known);
    if (!known.has(level)) {
      const made: Transcoded | null = await transcode(source, level).catch(() => source);
      // A provider would refuse one that cannot be drawn, or is too wide, with every request that holds it.
      const { data, mimeType, wasResized }: Transcoded = made ?? (isOfTool ? { ...source, data: "" } : source);
      const isBetter = wasResized || data.length < source.data.length;
      known.set(level, isBetter ? { ...source, data, mimeType: mimeType || "image/jpeg" } : source);
    }
    const { sent } = slot;
    if (sent === source || known.get(level)!.data.length < sent!.data.length) slot.sent = known.get(level);
  }

  /** `isFinal` is false for a look at what their number alone would drop. */
  async function roll(slots: Slot[], isFinal: boolean): Promise<Slot[]> {
    const kept: Slot[] = [];
    const dropOldest = () => void (kept.shift()!.sent = undefined);
    for (const slot of slots) {
      kept.push(slot);
      if (isFinal) await shrink(slot, FIRST);
      if (kept.length > MOST_IMAGES) while (kept.length > IMAGES_AFTER_CUT && !kept[0]!.isNew) dropOldest();
      if (!isFinal || dataOf(kept) <= MOST_DATA) continue;
      for (const older of kept.slice(0, -2)) if (dataOf(kept) > DATA_AFTER_CUT) await shrink(older, SECOND);
      if (dataOf(kept) > MOST_DATA) while (kept.length > 1 && dataOf(kept) > DATA_AFTER_CUT) dropOldest();
      if (dataOf(kept) > MOST_DATA) await shrink(slot, LAST_RESORT);
    }
    return kept;
  }

  return async (messages: ContextMessage[]): Promise<ContextMessage[]> => {
    const answered = messages.findLastIndex(({ role }) => role === "assistant");
    const slots = messages.flatMap((message, index) =>
      blocksOf(message).flatMap((block): Slot | [] => {
        if (block.type !== "image") return [];
        return { source: block, isOfTool: message.role === "toolResult", isNew: index > answered, sent: block };
      }),
    );
    if (slots.length === 0) return messages;
    // What goes anyway is not encoded first: after a restart that would be every picture of the session.
    const filled = slots.filter(({ source }) => source.data);
    await roll(await roll(filled, false), true);

    return messages.map((message) => {
      const blocks = blocksOf(message);
      if (!blocks.some(({ type }) => type === "image")) return message;
      const content = blocks.flatMap((block): Block | [] => {
        if (block.type !== "image") return block;
        const { sent } = slots.shift()!;
        return sent?.data === "" ? { type: "text", text: UNUSABLE } : (sent ?? []);
      });
      const dropped = blocks.length - content.length;
      if (dropped > 0) content.push({ type: "text", text: `${OMITTED}（${dropped} 张）` });
      return { ...message, content } as ContextMessage;
    });
  };
}

const dataOf = (slots: readonly Slot[]) => slots.reduce((sum, { sent }) => sum + sent!.data.length, 0);

function blocksOf(message: ContextMessage): Block[] {
  const mayHoldImages = message.role === "toolResult" || message.role === "user";
  return mayHoldImages && Array.isArray(message.content) ? message.content : [];
}
