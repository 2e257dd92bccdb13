/** Pages see which variables and headers are set, never their values; and what a page changes is only what it changed. */
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@riziro/shared";
import { nameIsTaken } from "@riziro/shared/mcp-servers";
import type { McpServerEntry, ShownMcpEntry } from "@riziro/shared/messages";
import type { StoredServers } from "./stored-entry";

const hidden = (map: Readonly<Record<string, string>>) =>
  Object.fromEntries(Object.keys(map).map((name) => [name, null]));

export function shownEntry(entry: McpServerEntry): ShownMcpEntry {
  if (entry.type === "stdio") return { ...entry, ...(entry.env && { env: hidden(entry.env) }) } as ShownMcpEntry;
  return { ...entry, ...(entry.headers && { headers: hidden(entry.headers) }) } as ShownMcpEntry;
}

type Fields = Record<string, unknown>;

/**
 * Takes from `next` what differs from what the page had `seen`, and leaves everything else as it is by now. A null means
 * a value that the page does not know, and stays.
 */
function applyChanges(current: Fields, seen: Fields, next: Fields): Fields {
  const result = { ...current };
  for (const key of new Set([...Object.keys(seen), ...Object.keys(next)])) {
    const [then, now, wanted] = [seen[key], current[key], next[key]];
    if (isDeepStrictEqual(then, wanted) || wanted === null) continue;
    if (wanted === undefined) delete result[key];
    else if (isRecord(wanted)) result[key] = applyChanges(isRecord(now) ? now : {}, isRecord(then) ? then : {}, wanted);
    else result[key] = wanted;
  }
  return result;
}

/**
 * Applies a page's changes to the servers. Nothing comes back that was deleted meanwhile, and no other's new one is
 * replaced.
 */
export function applyServerChanges(current: StoredServers, seen: Fields, next: Fields): StoredServers {
  for (const [name, entry] of Object.entries(next)) {
    if (isDeepStrictEqual(entry, seen[name]) || name in seen === name in current) continue;
    throw name in seen ? new Error(`MCP 服务器「${name}」已经被删除`) : nameIsTaken(name);
  }
  return applyChanges(current, seen, next) as StoredServers;
}

export const applyEntryChanges = (current: McpServerEntry, seen: ShownMcpEntry, next: ShownMcpEntry): McpServerEntry =>
  applyChanges({ ...current }, { ...seen }, { ...next }) as unknown as McpServerEntry;

/** An entry that a page sends whole, with the values that it does not know. */
export function filledIn(entry: ShownMcpEntry, stored: McpServerEntry | undefined): McpServerEntry {
  const known = { ...(stored && "env" in stored && stored.env), ...(stored && "headers" in stored && stored.headers) };
  const fill = (map: Readonly<Record<string, string | null>>) =>
    Object.fromEntries(
      Object.entries(map).flatMap(([name, value]) =>
        [[name, value ?? known[name]]].filter(([, one]) => one !== undefined),
      ),
    );
  if ("env" in entry && isRecord(entry.env)) return { ...entry, env: fill(entry.env) } as McpServerEntry;
  if ("headers" in entry && isRecord(entry.headers))
    return { ...entry, headers: fill(entry.headers) } as McpServerEntry;
  return entry as McpServerEntry;
}
