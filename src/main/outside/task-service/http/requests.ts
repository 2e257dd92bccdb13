/** What is checked of a request before anybody acts on it. */
import type { IncomingMessage } from "node:http";
import { isRecord } from "@riziro/shared";
import type { Caller } from "../protocol/capabilities";
import { ProtocolError } from "../protocol/protocol-error";

const MAX_REQUEST_BODY_BYTES = 1024 * 1024;

/**
 * A page in a browser of this machine can send requests here too, and a name of its own can lead here. Programs name
 * this machine, and nothing of a page.
 */
export function assertNoPage({ headers }: IncomingMessage): void {
  const name = headers.host?.replace(/:\d*$/, "").toLowerCase();
  const isFromPage = headers.origin !== undefined || (headers["sec-fetch-site"] ?? "none") !== "none";
  if ((name === "127.0.0.1" || name === "localhost") && !isFromPage) return;
  throw new ProtocolError("CALLER_NOT_PAIRED", "只接受本机程序的请求，不接受网页的请求");
}

export function findPairedCaller(
  { headers }: IncomingMessage,
  authenticate: (token: string) => Caller | undefined,
): Caller | undefined {
  const token = headers.authorization?.startsWith("Bearer ") ? headers.authorization.slice(7).trim() : "";
  return token ? authenticate(token) : undefined;
}

export async function readJsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  let size = 0;
  // Ended early, it would take the connection along, and with it the refusal.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > MAX_REQUEST_BODY_BYTES) {
      throw new ProtocolError("PAYLOAD_TOO_LARGE", `请求体超过 ${MAX_REQUEST_BODY_BYTES} 字节上限`);
    }
    chunks.push(chunk);
  }
  if (size === 0) return {};
  const body = parsed(Buffer.concat(chunks).toString("utf8"));
  if (!isRecord(body)) throw new ProtocolError("VALIDATION_FAILED", "请求体必须是 JSON 对象");
  return body;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new ProtocolError("VALIDATION_FAILED", "请求体不是合法 JSON");
  }
}
