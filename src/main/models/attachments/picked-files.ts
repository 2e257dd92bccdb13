/*
 * Sorts the paths chosen in a file dialog by how a page can take them over. The ending gives the
 * media type and the size decides the rest: up to the limit the bytes travel along as base64,
 * above it the path alone does. A path that fails is noted with a reason, and the loop goes on.
 * The picture table feeds both the dialog's filter and the media types.
 */
import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { documentExtensions } from "@riziro/documents";
import type { FileFilter } from "@riziro/desktop";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { FileDialogSelection } from "@riziro/shared/messages";

const pictureTypes = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};
const mediaTypes: Record<string, string> = {
  ...pictureTypes,
  ".pdf": "application/pdf",
  ".doc": "application/msword",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  ".pptx": "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  ".rtf": "application/rtf",
  ".json": "application/json",
  ".txt": "text/plain",
  ".md": "text/markdown",
  ".csv": "text/csv",
  ".html": "text/html",
};

/**
 * The tables write an ending as ".png", the filter wants "png", hence the slice.
 */
export const attachmentFilters: FileFilter[] = [
  { name: "图片和文档", extensions: [...Object.keys(pictureTypes), ...documentExtensions].map((one) => one.slice(1)) },
  { name: "所有文件", extensions: ["*"] },
];

/** Every path ends up in one of the three lists. */
export async function readPickedFiles(paths: readonly string[]): Promise<FileDialogSelection> {
  const { files, largeFiles, skippedFiles }: Required<FileDialogSelection> = {
    files: [],
    largeFiles: [],
    skippedFiles: [],
  };
  for (const path of paths) {
    // "SCAN.PDF" gives application/pdf thanks to the lower case; an ending that the table lacks,
    // or none, gives application/octet-stream.
    const mediaType = mediaTypes[extname(path).toLowerCase()] ?? "application/octet-stream";
    const file = { filename: basename(path), mediaType };
    // Undefined until stat has answered, which tells the catch below whether the size or the
    // reading failed.
    let size: number | undefined;
    try {
      const status = await stat(path);
      if (!status.isFile()) {
        skippedFiles.push({ ...file, path, reason: "unreadable", message: "不是普通文件" });
        continue;
      }
      size = status.size;
      if (size > MAX_ATTACHMENT_SIZE) largeFiles.push({ ...file, size, path });
      else files.push({ ...file, size, data: await readFile(path, "base64") });
    } catch (error) {
      const failure = size === undefined ? "无法获取文件大小" : "读取文件失败";
      console.warn(`[附件服务] ${failure}，跳过: ${path}`, error);
      const message = (error instanceof Error && error.message) || failure;
      skippedFiles.push({ ...file, path, ...(size !== undefined && { size }), reason: "unreadable", message });
    }
  }
  console.info(
    `[附件服务] 文件对话框选择了 ${files.length} 个内存附件，${largeFiles.length} 个大文件引用，${skippedFiles.length} 个跳过`,
  );
  // The lists of large and skipped files are left out when empty, while files is there even with
  // nothing in it.
  return { files, ...(largeFiles.length > 0 && { largeFiles }), ...(skippedFiles.length > 0 && { skippedFiles }) };
}
