import { createHash } from "node:crypto";
import { isReservedMcpName } from "@riziro/shared/mcp-servers";

const LONGEST_SERVER = 24;
/** Providers take 64 characters for `mcp__<server>__<tool>`. */
const LONGEST_NAME = 64 - "mcp____".length;

/** What providers let a model call. Names that differ still do: what was lost of one comes back as a few letters. */
function callable(name: string, longest: number): string {
  const plain = name
    .replace(/[^A-Za-z0-9_-]+/g, "_")
    .replace(/_{2,}/g, "_")
    .replace(/^_|_$/g, "");
  if (plain === name && name.length <= longest) return name;
  const rest = createHash("sha256").update(name).digest("hex").slice(0, 6);
  return `${plain.slice(0, longest - 7) || "unnamed"}_${rest}`;
}

/** One of the product's own names gets another, so that nobody takes its tools for ours. */
export const callableServerName = (name: string): string =>
  callable(isReservedMcpName(name) ? `user-${name}` : name, LONGEST_SERVER);

export const callableToolName = (server: string, name: string): string =>
  callable(name, LONGEST_NAME - callableServerName(server).length);
