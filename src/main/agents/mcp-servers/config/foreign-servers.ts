/** Servers that come from another computer. Most packages have no keys: their places are blank, or missing. */
import { isDeepStrictEqual } from "node:util";
import { withoutAbsent } from "@riziro/shared";
import type { McpServerEntry } from "@riziro/shared/messages";
import { turnServerKeys } from "@riziro/shared/secrets";
import { assertServerEntry } from "./entry-rules";
import { entryFrom, type StoredEntry, type StoredServers } from "./stored-entry";

/** Of another computer's servers, those that are not here yet or differ. One that is no good stays out. */
export function newServers(
  current: StoredServers,
  foreign: StoredServers,
  { overwrites, warn, isShared }: { overwrites: boolean; warn(text: string): void; isShared: boolean },
): [string, StoredEntry][] {
  return Object.entries(foreign).flatMap(([name, stored]) => {
    const given = entryFrom(stored);
    const own = current[name] && entryFrom(current[name]);
    if (!given || !name.trim() || (own && !overwrites)) return [];
    const { isBuiltin: _, lastTestResult: __, ...entry } = own ? withKeysOf(own, given) : given;
    const { isBuiltin: ___, lastTestResult: ____, ...known } = own ?? {};
    // The same server may have been switched on here meanwhile.
    if (isDeepStrictEqual(comparable(known), comparable(entry))) return [];
    const added = { ...entry, enabled: isShared && (own ?? entry).enabled === true };
    try {
      assertServerEntry(added);
    } catch (error) {
      warn(`没有导入 MCP 服务器「${name}」: ${(error as Error).message}`);
      return [];
    }
    return [[name, { ...added }]];
  });
}

/** Fills in what is blank in a server that has come without its keys before. Another server gets none of them. */
export function completedServer(own: McpServerEntry, given: McpServerEntry): McpServerEntry {
  if (!isDeepStrictEqual(withoutAnyKey(own), withoutAnyKey(given))) return own;
  const completed = withKeysOf(given, own);
  return isDeepStrictEqual(completed, withKeysOf(own, own)) ? own : completed;
}

const withoutAnyKey = ({ enabled: _, ...entry }: McpServerEntry): object => {
  const texts = entry.type === "stdio" ? entry.env : entry.headers;
  return { ...turnServerKeys(entry, () => ""), env: Object.keys(texts ?? {}).sort(), headers: undefined };
};

/** What the package left out is as it is here. A program waits for the person, but an address gets no key of another one. */
function withKeysOf(own: McpServerEntry, given: McpServerEntry): McpServerEntry {
  const keys: [place: string, key: string][] = [];
  turnServerKeys(own, (place, key) => {
    keys.push([place, key]);
    return key;
  });
  /** One option can stand there several times. */
  function nextAt(place: string): string {
    const index = keys.findIndex(([other]) => other === place);
    return index === -1 ? "" : keys.splice(index, 1)[0]![1];
  }
  const entry = turnServerKeys(given, (place, key) => {
    const here = nextAt(place);
    return key || here;
  });
  if (entry.type === "stdio") {
    return own.type === "stdio" ? withoutAbsent({ ...entry, env: filled(own.env, entry.env) }) : entry;
  }
  if (own.type === "stdio" || URL.parse(own.url)?.origin !== URL.parse(entry.url)?.origin) return given;
  return withoutAbsent({ ...entry, headers: filled(own.headers, entry.headers) });
}

type Texts = Record<string, string>;

function filled(own: Texts = {}, given: Texts = {}): Texts | undefined {
  const isGiven = ([name, value]: [string, string]) => value !== "" || !(name in own);
  const texts = { ...own, ...Object.fromEntries(Object.entries(given).filter(isGiven)) };
  return Object.keys(texts).length > 0 ? texts : undefined;
}

/** An address out of which a key was taken has been written anew, so both are. It may be on here and off there. */
const comparable = (entry: object): object => ({ ...turnServerKeys(entry, (_, key) => `${key}.`), enabled: false });
