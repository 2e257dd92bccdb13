/** A project's servers arrive by clone and pull, and are programs and addresses. Each waits for approval. */
import { createHash } from "node:crypto";
import type { McpServerEntry, ProjectClaim } from "@riziro/shared/messages";
import { obeyedFiles } from "./obeyed-files";

/** With these a harmless command runs somebody else's code, so the person has to see them. None holds a key. */
const LOADS_CODE =
  /^(PATH|LD_.*|DYLD_.*|NODE_(OPTIONS|PATH)|PYTHON.*|PERL5.*|RUBY(OPT|LIB)|(BASH_)?ENV|.*JAVA.*OPTIONS|npm_config_registry)$/i;

/** Of other values, nothing of what they are, and too much for anybody to find another one with the same. */
const digest = (value: string) => `#${createHash("sha256").update(value).digest("hex").slice(0, 32)}`;
const digests = (map: Readonly<Record<string, string>> | undefined) =>
  map &&
  Object.fromEntries(Object.entries(map).map(([name, value]) => [name, LOADS_CODE.test(name) ? value : digest(value)]));

/** All that decides what would run in this folder and who would be spoken with. */
export function claimOfServer(name: string, entry: McpServerEntry, folder: string): ProjectClaim {
  const way =
    entry.type === "stdio"
      ? {
          type: entry.type,
          command: entry.command,
          args: entry.args,
          env: digests(entry.env),
          files: obeyedFiles(entry, folder),
        }
      : { type: entry.type, url: entry.url, headers: digests(entry.headers) };
  return { kind: "mcp-server", value: JSON.stringify({ name, ...way }) };
}
