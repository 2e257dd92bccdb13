/*
 * Builds the entries that an edited question holds as attachments, from the message itself, from
 * the file dialog and from pasted or dropped files. Each entry carries a `kind`, which later tells
 * kept files from new ones, and an id that serves as its list key. New files pass the size check
 * first, and what is refused is named in a toast. Both async functions leave out what fails and
 * resolve with the rest.
 */
import type { ChatAttachment } from "@riziro/shared/messages";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import type { InlineEditResult } from "./message-actions";

/**
 * In bytes: 104,857,600. A file of exactly this size is still accepted.
 */
export const largestAttachment = 100 * 1024 * 1024;

export type NewAttachment = InlineEditResult["newAttachments"][number];
export type EditedAttachment =
  { kind: "existing"; id: string; attachment: ChatAttachment } | { kind: "new"; id: string; attachment: NewAttachment };

export const existingEntries = (attachments: readonly ChatAttachment[] = []): EditedAttachment[] =>
  attachments.map((attachment) => ({ kind: "existing", id: `existing-${attachment.id}`, attachment }));

/**
 * The index separates files within a batch, and the random part separates batches made in the same
 * millisecond.
 */
function newEntries(files: readonly NewAttachment[]): EditedAttachment[] {
  const batch = `inline-new-${Date.now()}`;
  return files.map((attachment, index) => ({
    kind: "new",
    id: `${batch}-${index}-${Math.random().toString(36).slice(2)}`,
    attachment,
  }));
}

/** Leaves out what is too large, and says so once for all of it. */
function withoutLarge<File extends { size: number }>(
  files: readonly File[],
  nameOf: (file: File) => string,
  alreadyRefused: readonly string[] = [],
): File[] {
  const fitting = files.filter(({ size }) => size <= largestAttachment);
  const refused = [...alreadyRefused, ...files.filter(({ size }) => size > largestAttachment).map(nameOf)];
  if (refused.length > 0) toast.error(`以下文件超过 100MB，Chat 附件暂不支持，已跳过：${refused.join("、")}`);
  return fitting;
}

/**
 * Files that the dialog itself reports as too large are passed on by name, so that one toast names
 * them together with those refused here. If the dialog fails, that is logged and the result is
 * empty, so the caller has nothing to catch.
 */
export async function pickAttachments(): Promise<EditedAttachment[]> {
  try {
    const { files, largeFiles = [], skippedFiles = [] } = await desktopAPI.openFileDialog();
    const names = largeFiles.map(({ filename }) => filename);
    const fitting = withoutLarge(files, ({ filename }) => filename, names);
    if (skippedFiles.length > 0) {
      toast.warning(`以下文件无法读取，已跳过：${skippedFiles.map(({ filename }) => filename).join("、")}`);
    }
    return newEntries(fitting);
  } catch (error) {
    console.error("[InlineEditForm] 选择附件失败:", error);
    return [];
  }
}

export async function readAttachments(files: readonly File[]): Promise<EditedAttachment[]> {
  // The size check comes before reading, so a file over the limit is not loaded into memory. Each
  // file has its own `try`, because a single rejection would make `Promise.all` lose the others
  // too; a failed one becomes null and is filtered out below.
  const read = await Promise.all(
    withoutLarge(files, ({ name }) => name).map(async (file): Promise<NewAttachment | null> => {
      try {
        return {
          filename: file.name || `粘贴附件-${Date.now()}`,
          mediaType: file.type || "application/octet-stream",
          size: file.size,
          data: await base64Of(file),
        };
      } catch (error) {
        console.error("[InlineEditForm] 处理附件失败:", error);
        return null;
      }
    }),
  );
  return newEntries(read.filter((file) => file !== null));
}

/**
 * Resolves with the bare base64. The reader gives a data URL such as
 * `data:text/plain;base64,aGk=`, and the pattern removes everything through the first comma, which
 * leaves `aGk=`.
 */
function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ""));
    reader.onerror = () => reject(reader.error ?? new Error(file.name));
    reader.readAsDataURL(file);
  });
}
