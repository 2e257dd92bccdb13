/** The files of a session, for its phone: those among which the session works, and not all that this computer shows. */
import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { encodingOfText } from "@riziro/shared/text-encoding";
import type { Files } from "../../../workplace/files";

/** More than that nobody waits for on the road. */
const MOST_BYTES = 8 * 1024 * 1024;

/**
 * Keys are in lower case with their dot, as the lookup lowers the extension first: `A.PNG` finds
 * `image/png`.
 */
const mediaTypes: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".pdf": "application/pdf",
  ".txt": "text/plain",
  ".md": "text/markdown",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".mp4": "video/mp4",
  ".json": "application/json",
};

/**
 * A name that is not found, a path out of reach and a folder all end in the same refusal. The size
 * comes from `stat` before the content is read, so a file above 8,388,608 bytes is never loaded;
 * one of exactly that size still is.
 */
async function read(files: Pick<Files, "locate" | "pathInReach">, sessionId: string, given: string) {
  const found = await files.locate(given, { sessionId });
  const path = found && (await files.pathInReach(found, { sessionId }));
  const file = path && (await stat(path));
  if (!file || !file.isFile()) throw new Error("文件不存在或不允许访问");
  if (file.size > MOST_BYTES) throw new Error("文件过大，请在电脑上查看");
  return { path, name: basename(path), size: file.size, bytes: await readFile(path) };
}

/**
 * `size` stays the number of bytes on disk, which can differ from the length of `content`.
 */
export async function readAsText(...asked: Parameters<typeof read>) {
  const { bytes, ...file } = await read(...asked);
  const encoding = encodingOfText(bytes);
  if (!encoding) throw new Error("这不是文本文件");
  return { ...file, content: new TextDecoder(encoding).decode(bytes) };
}

/**
 * Base64 makes four characters of three bytes, so the largest file allowed becomes about 11.2
 * million characters.
 */
export async function readAsDataUrl(...asked: Parameters<typeof read>) {
  const { bytes, ...file } = await read(...asked);
  const type = mediaTypes[extname(file.path).toLowerCase()] ?? "application/octet-stream";
  return { ...file, dataUrl: `data:${type};base64,${bytes.toString("base64")}` };
}
