import { createHash } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Wire } from "./wires";

/** What a client asked. Keys are compared when they arrive and never kept. */
export interface RecordedRequest {
  readonly method: string;
  /** With its query, without a key. */
  readonly path: string;
  readonly wire: Wire["name"] | "unknown";
  readonly headers: Readonly<Record<string, string>>;
  readonly key: "right" | "wrong" | "none";
  readonly model: string | undefined;
  /** The parsed JSON, or the text when it is none. */
  readonly body: unknown;
  /** Why the service does not take it. */
  refusal?: string | undefined;
  /** The client went away before the whole answer was there. */
  isAbandoned: boolean;
}

const CREDENTIAL_HEADERS = new Set(["authorization", "x-api-key", "x-goog-api-key", "proxy-authorization", "cookie"]);

export function keysOf({ headers }: IncomingMessage, address: URL): string[] {
  const keys = [
    headers.authorization?.replace(/^Bearer /, ""),
    headers["x-api-key"],
    headers["x-goog-api-key"],
    address.searchParams.get("key"),
  ];
  return [...new Set(keys.filter((key): key is string => typeof key === "string" && key !== ""))];
}

/** Enough to see whether two requests came with the same key, and nothing more. */
function fingerprint(key: string): string {
  return `#${createHash("sha256").update(key).digest("hex").slice(0, 8)}`;
}

export function headersWithoutKeys({ headers }: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      CREDENTIAL_HEADERS.has(name) ? fingerprint(String(value)) : String(value),
    ]),
  );
}

export function pathWithoutKey(address: URL): string {
  const shown = new URL(address);
  const key = shown.searchParams.get("key");
  if (key !== null) shown.searchParams.set("key", fingerprint(key));
  return shown.pathname + shown.search;
}
