/**
 * A project's `mcp.json` travels with its folder. What belongs to this machine alone lies in `mcp.local.json` beside
 * it, and is laid over the shared file: field by field, and key by key in `env` and `headers`. Keys in an address or in
 * arguments lie there as `keys`, by their places, so that a server that others change still gets them.
 */
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@riziro/shared";
import { turnServerKeys } from "@riziro/shared/secrets";
import { PLAIN_FIELDS, type StoredEntry, type StoredServers } from "./stored-entry";

const MAPS = ["env", "headers"];

/** Without a word on how to reach it, a local entry only adds to a shared one. */
const isWhole = (local: StoredEntry = {}) => ["type", "command", "url"].some((field) => field in local);

export function withLocalOverlay(shared: StoredServers, local: StoredServers): StoredServers {
  const own = Object.keys(local).filter((name) => isWhole(local[name]));
  const names = [...new Set([...Object.keys(shared), ...own])];
  return Object.fromEntries(names.map((name) => [name, laidOver(shared[name], local[name])]));
}

function laidOver(shared: StoredEntry = {}, { keys, ...local }: StoredEntry = {}): StoredEntry {
  const maps = MAPS.filter((field) => isRecord(local[field])).map((field) => [
    field,
    { ...(shared[field] as object), ...(local[field] as object) },
  ]);
  const entry = { ...shared, ...local, ...(Object.fromEntries(maps) as object) };
  if (!isRecord(keys)) return entry;
  return turnServerKeys(entry, (place, key) => (key || !Object.hasOwn(keys, place) ? key : String(keys[place])));
}

/** What of an entry may be shared, and the keys that are new in it. Those that others have already stay. */
function withoutNewKeys(next: StoredEntry, local: StoredEntry = {}, shared: StoredEntry = {}) {
  const known: Record<string, string> = {};
  turnServerKeys(shared, (place, key) => (known[place] = key));
  const keys: Record<string, string> = {};
  // What this machine has a whole field of its own for does not get into the shared file anyway.
  const whole = ["args", "url"].filter((field) => field in local && isDeepStrictEqual(next[field], local[field]));
  const [kept, others] = [true, false].map((isKept) =>
    Object.fromEntries(Object.entries(next).filter(([field]) => whole.includes(field) === isKept)),
  );
  const bare = turnServerKeys(others!, (place, key) => {
    if (!key || key === known[place]) return key;
    keys[place] = key;
    return "";
  });
  return { bare: { ...bare, ...kept }, keys };
}

/** The inverse: what of `next` belongs into the shared file. */
function stripLocalMcpOverlay(shared: StoredServers, local: StoredServers, next: StoredServers): StoredServers {
  const kept = Object.entries(next).filter(([name]) => !isRecord(local[name]) || isRecord(shared[name]));
  return Object.fromEntries(
    kept.map(([name, entry]) => {
      const own = local[name];
      return [name, isRecord(own) ? stripped(entry, own, shared[name]!) : entry];
    }),
  );
}

function stripped(next: StoredEntry, local: StoredEntry, shared: StoredEntry): StoredEntry {
  const result = { ...next };
  for (const field of PLAIN_FIELDS) if (field in local) putBack(result, field, local, shared);
  for (const field of MAPS) {
    const [ofLocal, ofNext] = [local[field], result[field]];
    if (!isRecord(ofLocal) || !isRecord(ofNext)) continue;
    const map = { ...ofNext };
    const ofShared = isRecord(shared[field]) ? shared[field] : {};
    for (const key of Object.keys(ofLocal)) putBack(map, key, ofLocal, ofShared);
    if (Object.keys(map).length > 0) result[field] = map;
    else delete result[field];
  }
  return result;
}

/** A value that differs from the local one is an edit, and stays. */
function putBack(target: StoredEntry, key: string, local: StoredEntry, shared: StoredEntry): void {
  if (!isDeepStrictEqual(target[key], local[key])) return;
  if (key in shared) target[key] = shared[key];
  else delete target[key];
}

/**
 * The two files after a save. Whoever types a variable or a header types a secret most of the time, and the shared file
 * ends in a repository: what is new in those maps stays on this machine, and so do keys in addresses and arguments.
 */
export function splitServers(shared: StoredServers, local: StoredServers, next: StoredServers) {
  const isLocalOnly = (name: string) => !shared[name] && isWhole(local[name]);
  const parts = Object.entries(next).map(([name, entry]) => {
    if (isLocalOnly(name)) return { name, entry, own: entry };
    const { bare, keys } = withoutNewKeys(entry, local[name], shared[name]);
    const { keys: _, ...own } = ownPart(bare, local[name], shared[name]);
    return { name, entry: bare, own: Object.keys(keys).length > 0 ? { ...own, keys } : own };
  });
  // What adds to a server of another branch waits for it.
  const waiting = Object.entries(local).filter(([name, entry]) => !shared[name] && !isWhole(entry));
  const own = Object.fromEntries([
    ...waiting,
    ...parts.filter((part) => Object.keys(part.own).length > 0).map((part) => [part.name, part.own] as const),
  ]);
  // A server that is new to both is shared.
  const added = Object.keys(next).filter((name) => !isLocalOnly(name));
  const known = { ...Object.fromEntries(added.map((name) => [name, {}])), ...shared };
  const withoutResults = parts.map(({ name, entry: { lastTestResult: _, ...entry } }) => [name, entry]);
  return { shared: stripLocalMcpOverlay(known, own, Object.fromEntries(withoutResults) as StoredServers), local: own };
}

function ownPart(next: StoredEntry, local: StoredEntry = {}, shared: StoredEntry = {}): StoredEntry {
  const result: StoredEntry = { ...local };
  // The old local value of an edited field would win over the edit.
  for (const field of PLAIN_FIELDS) if (!isDeepStrictEqual(local[field], next[field])) delete result[field];
  for (const field of MAPS) {
    const [ofLocal, ofShared, ofNext] = [local, shared, next].map((entry) =>
      isRecord(entry[field]) ? entry[field] : {},
    );
    const own = Object.entries(ofNext!).filter(([key, value]) => key in ofLocal! || ofShared![key] !== value);
    if (own.length > 0) result[field] = Object.fromEntries(own);
    else delete result[field];
  }
  if (next.lastTestResult) result.lastTestResult = next.lastTestResult;
  else delete result.lastTestResult;
  return result;
}
