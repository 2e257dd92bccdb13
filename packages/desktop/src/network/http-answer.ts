import { isUtf8 } from "node:buffer";
import { encodingOfText } from "@riziro/shared/text-encoding";
import type { HttpAnswer } from "./http-client";

type Head = Pick<HttpAnswer, "status" | "headers">;

export function formAnswer({ status, headers }: Head, body: AsyncIterable<Uint8Array>): HttpAnswer {
  async function readText(maximumBytes: number) {
    const parts: Uint8Array[] = [];
    let bytes = 0;
    for await (const piece of body) {
      parts.push(piece.subarray(0, maximumBytes - bytes));
      bytes += piece.length;
      if (bytes > maximumBytes) break;
    }
    return { text: decodeText(headers, Buffer.concat(parts)), isComplete: bytes <= maximumBytes };
  }
  return { status, headers, body, readText };
}

/** In the encoding that the answer names, or else has: many sites in China still write GBK, and not all say so. */
export function decodeText({ "content-type": type }: HttpAnswer["headers"], bytes: Uint8Array): string {
  const [, encoding] = /charset\s*=\s*["']?([\w-]+)/i.exec(String(type)) ?? [];
  return decoderFor(encoding ?? (isUtf8(bytes) ? undefined : encodingOfText(bytes))).decode(bytes);
}

function decoderFor(encoding: string | undefined) {
  try {
    return new TextDecoder(encoding);
  } catch {
    return new TextDecoder(); // nobody knows that name
  }
}
