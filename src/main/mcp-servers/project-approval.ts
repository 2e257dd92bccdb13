/** A project's servers arrive by clone and pull, and are programs and addresses. Each waits for approval. */
import { createHash } from "node:crypto";
import type { McpServerEntry, ProjectClaim } from "@riziro/shared/messages";

/** Enough to tell another value by, and nothing of what it is. */
const digest = (value: string) => createHash("sha256").update(value).digest("hex").slice(0, 12);
const digests = (map: Readonly<Record<string, string>> | undefined) =>
  map && Object.fromEntries(Object.entries(map).map(([name, value]) => [name, `#${digest(value)}`]));

/** All that decides what would run and who would be spoken with. */
export function claimOfServer(name: string, entry: McpServerEntry): ProjectClaim {
  const way =
    entry.type === "stdio"
      ? { type: entry.type, command: entry.command, args: entry.args, env: digests(entry.env) }
      : { type: entry.type, url: entry.url, headers: digests(entry.headers) };
  return { kind: "mcp-server", value: JSON.stringify({ name, ...way }) };
}
