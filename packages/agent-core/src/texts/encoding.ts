import { isAscii } from "node:buffer";
import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { encodingOfText, type TextEncoding } from "@riziro/shared/text-encoding";

const SAMPLE_BYTES = 1024 * 1024;

/** By the first part that has more than ASCII, which all encodings share. Undefined for what is no text. */
export async function encodingOfFile(path: string): Promise<TextEncoding | undefined> {
  const handle = await open(path);
  // Not cleared: most files are small, and every reading by an agent waits for this.
  const buffer = Buffer.allocUnsafe(SAMPLE_BYTES);
  try {
    for (let start = 0; ;) {
      const { bytesRead } = await handle.read(buffer, 0, SAMPLE_BYTES, start);
      const isEnd = bytesRead < SAMPLE_BYTES;
      // A sample that ends within a character would look faulty.
      const sample = buffer.subarray(0, isEnd ? bytesRead : buffer.lastIndexOf("\n") + 1 || bytesRead);
      const encoding = sample.toString("latin1", 0, 5) === "%PDF-" ? undefined : encodingOfText(sample);
      if (!encoding && start === 0) return undefined;
      if (isEnd || !isAscii(sample)) return encoding ?? "utf-8";
      start += sample.length;
    }
  } finally {
    await handle.close();
  }
}

/** Piece by piece: a log may be larger than the memory. */
export async function* decodedText(path: string, encoding: TextEncoding): AsyncGenerator<string> {
  const decoder = new TextDecoder(encoding);
  for await (const piece of createReadStream(path)) yield decoder.decode(piece as Buffer, { stream: true });
  yield decoder.decode();
}

/** Line numbers begin with 1. */
export async function readLines(path: string, encoding: TextEncoding, first: number, count: number): Promise<string[]> {
  const lines: string[] = [];
  let before = 0;
  let rest = "";
  for await (const piece of decodedText(path, encoding)) {
    const parts = (rest + piece).split(/\r?\n/);
    rest = parts.pop()!;
    for (const line of parts) if (++before >= first) lines.push(line);
    if (lines.length >= count) return lines.slice(0, count);
  }
  return before + 1 >= first ? [...lines, rest] : lines;
}

/** What an agent has to know of a text that it has read. `editors` are the tools that keep its encoding. */
export function encodingNote(text: string, encoding: TextEncoding, editors: string): string | undefined {
  if (text.includes("\ufffd")) return "[有些字节不属于任何文字编码，显示为 \ufffd。]";
  if (encoding === "utf-8") return undefined;
  return `[文件的编码是 ${encoding.toUpperCase()}。${editors} 会保持它，命令和脚本要指明它。]`;
}
