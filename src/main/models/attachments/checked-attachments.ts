import { readThrough, type EveryField } from "@riziro/shared";
import type { ChatAttachment } from "@riziro/shared/conversations";
import type { AttachmentUpload } from "@riziro/shared/messages";
import * as z from "zod/mini";
import { conversationOf, unsafePath, type AttachmentFiles } from "./attachment-files";

const filename = z.string().check(z.minLength(1), z.maxLength(1024));
const shortText = z.string().check(z.maxLength(255));
const records = z.array(
  z.object({
    id: shortText,
    filename,
    mediaType: shortText,
    localPath: z.string(),
    size: z.number(),
    problem: z.optional(z.string().check(z.maxLength(1024))),
  } satisfies EveryField<ChatAttachment>),
);
const upload = z.object({
  conversationId: z.string(),
  filename,
  mediaType: shortText,
  data: z.string(),
  forModels: z.optional(z.string()),
} satisfies EveryField<AttachmentUpload>);

const parsed = <Value>(schema: z.ZodMiniType<Value>, input: unknown): Value =>
  readThrough(schema, input, "附件信息不完整，请重新添加");

export const checkedUpload = (input: unknown) => parsed(upload, input);

/**
 * The attachments that a page wants a question to name: files of that conversation and of no other. One that is gone
 * passes only when `isKnown`, for an edit of a question may keep what the question had.
 */
export function checkedAttachments(
  conversationId: string,
  input: unknown,
  files: Pick<AttachmentFiles, "sizeOf">,
  isKnown: (localPath: string) => boolean,
): ChatAttachment[] {
  return parsed(records, input ?? []).map((attachment) => {
    const { filename, localPath } = attachment;
    if (conversationOf(localPath) !== conversationId) throw unsafePath(localPath);
    const size = files.sizeOf(localPath);
    if (size !== undefined) return { ...attachment, size };
    if (isKnown(localPath)) return attachment;
    throw new Error(`附件「${filename}」数据已丢失，请重新添加后再发送`);
  });
}
