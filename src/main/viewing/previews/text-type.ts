import type { FileHandle } from "node:fs/promises";
import { encodingOfText } from "@riziro/shared/text-encoding";

/** A page can hold much of its style and script before its first Chinese word. */
const MOST_BYTES = 4 * 1024 * 1024;
const declaration = /<meta[^>]+charset/i;

/**
 * The type of a text with the encoding that it has: what the header says counts more than the page's own words. Where
 * the page names its encoding, and it is not the usual one, the page is believed.
 */
export async function typeOfText(type: string, file: FileHandle, size: number): Promise<string> {
  const [name] = type.split(";");
  if (!type.endsWith("charset=utf-8") || size === 0) return type;
  const { buffer, bytesRead } = await file.read(Buffer.alloc(Math.min(size, MOST_BYTES)), { position: 0 });
  const bytes = buffer.subarray(0, bytesRead);
  const encoding = encodingOfText(bytes);
  if (!encoding || encoding === "utf-8") return type;
  return name === "text/html" && declaration.test(bytes.toString("latin1")) ? name! : `${name}; charset=${encoding}`;
}
