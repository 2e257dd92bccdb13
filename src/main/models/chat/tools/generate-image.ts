/*
 * Describes the picture tool and carries out its calls. A call first reads reference pictures if
 * the model asks for them, then has one picture made, and stores it as an attachment of the
 * conversation. Only after it is stored does the model get a text that reports success, together
 * with the attachment for the reply.
 */
import { randomUUID } from "node:crypto";
import { parse } from "node:path";
import { asText } from "@riziro/shared";
import type { ModelToolCall, ModelToolDefinition } from "@riziro/model-client";
import { isImageAttachment, pictureTypeOf, type ChatAttachment } from "@riziro/shared/conversations";
import type { ChatToolMeta } from "@riziro/shared/messages";
import type { Attachments } from "../../attachments";
import type { Pictures, ReferencePicture } from "../../pictures";
import type { CallPlace } from "../service";
import type { ToolOutcome } from "../service/turn";

export const pictureMeta: ChatToolMeta = {
  id: "gpt-image",
  name: "AI 图片生成",
  description: "AI 图片生成与参考图编辑（支持 OpenAI Images、xAI Grok Imagine；官方模式每张成功扣 5 积分）",
  params: [{ name: "prompt", type: "string", description: "图片生成/编辑描述", required: true }],
  icon: "ImagePlus",
  category: "builtin",
  executorType: "builtin",
  systemPromptAppend: `
<gpt_image_instructions>
你拥有 AI 图片生成与参考图编辑能力（OpenAI Images / xAI Grok Imagine）。
当用户要求生成、绘制、创作图片，或上传图片后要求修改时，调用 generate_image。
- prompt：详细描述生成内容或编辑要求。
- size：可选 "1024x1024" / "1536x1024" / "1024x1536" / "auto"。
- quality：可选 "auto" / "low" / "medium" / "high"。
- useReferenceImages：用户上传参考图或要求修改之前生成的图片时设为 "true"。
每次调用仅生成或编辑 1 张图片；Riziro 官方模式仅在成功后扣 5 积分，失败不扣费。
</gpt_image_instructions>`,
};

/**
 * The flag for references is a string with two values, not a boolean, and the code below compares
 * it as such.
 */
export const pictureDefinition: ModelToolDefinition = {
  name: "generate_image",
  description:
    "Generate one image or edit uploaded reference images. Official mode charges 5 Riziro credits only after successful delivery.",
  parameters: {
    type: "object",
    properties: {
      prompt: { type: "string", description: "Detailed image generation or editing instruction." },
      size: { type: "string", description: "Image size", enum: ["1024x1024", "1536x1024", "1024x1536", "auto"] },
      quality: { type: "string", description: "Image quality", enum: ["auto", "low", "medium", "high"] },
      useReferenceImages: {
        type: "string",
        description: "Set true to edit attached reference images",
        enum: ["true", "false"],
      },
    },
    required: ["prompt"],
  },
};

export interface PictureToolPorts {
  pictures: Pick<Pictures, "make">;
  attachments: Pick<Attachments, "readForModels" | "save">;
}

/**
 * The outcome lacks `toolCallId`, which the caller has to add.
 */
export async function generatePicture(
  { pictures, attachments }: PictureToolPorts,
  { id, arguments: args }: ModelToolCall,
  { conversationId, runId, step, files }: CallPlace,
  signal: AbortSignal,
): Promise<Omit<ToolOutcome, "toolCallId">> {
  const { prompt, size, quality, useReferenceImages } = args;
  // Anything but the string "true" means a new picture, and then the files are not even listed.
  const references = useReferenceImages === "true" ? await readReferences(files(), attachments) : [];
  // The key is made of the conversation, run, step and call, so the same call always yields the
  // same key and another call a different one. A random part would undo that.
  const { bytes, mediaType, extension, mode, revisedPrompt } = await pictures.make({
    prompt: asText(prompt),
    size,
    quality,
    references,
    signal,
    idempotencyKey: ["gpt-image", conversationId, runId, step, id].join(":"),
  });
  const filename = `gpt-image-${randomUUID().slice(0, 8)}${extension}`;
  // A picture that cannot be stored must not be reported as made, so the error is logged and
  // thrown on with its cause.
  const saved = await attachments.save(conversationId, filename, mediaType, bytes).catch((error: unknown) => {
    console.error("[AI 图片生成] 保存附件失败:", error);
    throw new Error(`图片生成结果无法保存，本次不会报告为成功：${(error as Error).message}`, { cause: error });
  });
  // The wording depends on the references that could be read, not on what the model asked for.
  const content = `图片已成功${references.length > 0 ? "编辑" : "生成"}（1 张）${mode === "official" ? "，已扣 5 积分" : ""}`;
  return {
    content: revisedPrompt ? `${content}\n\n修订后的提示词：\n${revisedPrompt}` : content,
    generatedAttachments: [saved],
  };
}

const MOST_PICTURES = 4;

/** As many as a service takes; those of the question itself come before older ones. */
async function readReferences(
  files: ReturnType<CallPlace["files"]>,
  attachments: PictureToolPorts["attachments"],
): Promise<ReferencePicture[]> {
  const isPicture = ({ mediaType }: ChatAttachment) => isImageAttachment(mediaType);
  const current = files.current.filter(isPicture).slice(0, MOST_PICTURES);
  const earlier = files.earlier.filter(isPicture);
  // Earlier pictures fill only the places left, taken from the end of their list. With 3 current
  // and 5 earlier ones the slice starts at 4 and adds one. With 1 and 2 the sum is below the
  // limit, and without `Math.max` the slice would start at -1 and lose a picture.
  const chosen = [...earlier.slice(Math.max(0, earlier.length + current.length - MOST_PICTURES)), ...current];
  const read = async ({ localPath, filename, mediaType: original }: ChatAttachment) => {
    try {
      const bytes = await attachments.readForModels(localPath);
      // The smaller one of a large picture is a JPEG, whatever the person has attached.
      const mediaType = pictureTypeOf(bytes) ?? original;
      // The name follows the bytes: `photo.png` that turns out to be a JPEG is sent as
      // `photo.jpeg`.
      const name = mediaType === original ? filename : `${parse(filename).name}.${mediaType.replace("image/", "")}`;
      return { bytes, mediaType, filename: name || "reference-image" };
    } catch (error) {
      console.warn(`[AI 图片生成] 读取参考图失败: ${localPath}`, error);
      // An empty list vanishes in `flat` below, so one unreadable picture does not spoil the
      // others.
      return [];
    }
  };
  return (await Promise.all(chosen.map(read))).flat();
}
