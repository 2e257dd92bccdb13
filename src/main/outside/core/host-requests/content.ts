import { createHash } from "node:crypto";
import { isRecord } from "@riziro/shared";
import { isFileName } from "../files/staged-files";

const LARGEST_BASE64 = 24 * 1024 * 1024;
const LARGEST_CONTENT = 16 * 1024 * 1024;

/** A file as a Core sends it. It names its size and digest, so that nothing else is taken for it. */
export function contentOf(sent: unknown): { name: string; bytes: Buffer } {
  const { name, base64, byteLength, sha256 } = isRecord(sent) ? sent : {};
  const isLength = Number.isSafeInteger(byteLength) && (byteLength as number) >= 0;
  const isWhole =
    isFileName(name) &&
    typeof base64 === "string" &&
    base64.length <= LARGEST_BASE64 &&
    isLength &&
    (byteLength as number) <= LARGEST_CONTENT &&
    /^[\da-f]{64}$/.test(String(sha256));
  if (!isWhole) throw new Error("Core 预览内容无效");
  const bytes = Buffer.from(base64, "base64");
  if (bytes.length !== byteLength || createHash("sha256").update(bytes).digest("hex") !== sha256) {
    throw new Error("Core 预览内容校验失败");
  }
  return { name, bytes };
}
