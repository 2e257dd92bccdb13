/*
 * Sorts a workspace's own servers and the global ones for display, applies the search to both, and
 * tells an empty setup from a search without matches.
 */
import { HIDDEN_MCP_SERVER } from "@riziro/shared/mcp-servers";
import type { ShownMcpConfig, ShownMcpEntry, WorkspaceGlobalMcpItem } from "@riziro/shared/messages";
import { hasAllWords } from "../../ui/option";

interface SplitServers {
  total: number;
  local: [name: string, entry: ShownMcpEntry][];
  global: WorkspaceGlobalMcpItem[];
  /** Why nothing is shown. */
  empty?: "unconfigured" | "unmatched";
}

/** The Feishu settings look after it. */
export const isLarkServer = (name: string, { isBuiltin }: ShownMcpEntry): boolean =>
  name === "lark-mcp" && isBuiltin === true;

export function splitMcpServers(
  servers: ShownMcpConfig["servers"],
  globalItems: readonly WorkspaceGlobalMcpItem[],
  search: string,
): SplitServers {
  const all = Object.entries(servers).filter(([name]) => name !== HIDDEN_MCP_SERVER);
  const matches = (name: string) => hasAllWords(name, search);
  const local = all.filter(([name]) => matches(name));
  const global = globalItems.filter(({ name }) => matches(name));
  // Counted before the search, and by name: one that is both local and global counts once. Case
  // matters here, unlike in the search, so "GitHub" and "github" are two.
  const total = new Set([...all.map(([name]) => name), ...globalItems.map(({ name }) => name)]).size;
  const hasNone = local.length + global.length === 0;
  // The key is left out, not set to undefined, when something is shown.
  return { total, local, global, ...(hasNone && { empty: total === 0 ? "unconfigured" : "unmatched" }) };
}
