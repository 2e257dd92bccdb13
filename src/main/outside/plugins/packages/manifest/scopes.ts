/*
 * Reads the two scope lists of a manifest, for workspaces and for providers, with one generic
 * reader. The forms passed to it say which field holds the id, which holds the list and how an
 * entry is normalized. Scopes are compared after normalizing, so different spellings of the same
 * scope count as duplicates.
 */
import { isRecord } from "@riziro/shared";
import { trimmed } from "./ids";

const MOST_SCOPES = 50;
const MOST_ENTRIES = 100;
const LONGEST = 200;

interface ScopeForm<Key extends string, List extends string> {
  field: "workspaceScopes" | "providerScopes";
  key: Key;
  list: List;
  normalize(entry: unknown, place: string): string;
}

/**
 * Length is measured before trimming, so spaces around a name count towards the 200.
 */
const isName = (value: unknown) => typeof value === "string" && value.length <= LONGEST && value.trim() !== "";

/** What a plugin may reach: places by their id, each as a whole or with a list of what in it. */
function readScopes<Key extends string, List extends string>(
  value: unknown,
  { field, key, list, normalize }: ScopeForm<Key, List>,
): (Record<Key, string> & Partial<Record<List, string[]>>)[] {
  if (!Array.isArray(value) || value.length > MOST_SCOPES) throw new Error(`${field} 必须是有限数组`);
  const known = new Set<string>();
  return value.map((scope: unknown, index) => {
    const place = `${field}[${index}]`;
    if (!isRecord(scope) || !isName(scope[key])) throw new Error(`${place} 的 ${key} 非法`);
    const entries = scope[list];
    if (entries !== undefined && (!Array.isArray(entries) || entries.length > MOST_ENTRIES)) {
      throw new Error(`${place} 的 ${list} 非法`);
    }
    const id = trimmed(scope[key]);
    const normalized = [...new Set((entries ?? []).map((entry) => normalize(entry, place)))];
    // A scope without a list and one with an empty list both give ["w",[]], so the two together
    // are refused. The order of entries is part of the signature.
    const signature = JSON.stringify([id, normalized]);
    if (known.has(signature)) throw new Error(`${field} 不能重复`);
    known.add(signature);
    // An empty list stays in the result, as it is truthy. Only a scope written without one comes
    // out without one.
    return { [key]: id, ...(entries && { [list]: normalized }) } as never;
  });
}

export const readWorkspaceScopes = (value: unknown) =>
  readScopes(value, {
    field: "workspaceScopes",
    key: "workspaceId",
    list: "prefixes",
    normalize: normalizeScopePrefix,
  });

export const readProviderScopes = (value: unknown) =>
  readScopes(value, {
    field: "providerScopes",
    key: "providerId",
    list: "fields",
    normalize(entry, place) {
      if (!isName(entry)) throw new Error(`${place} 的 fields 非法`);
      return trimmed(entry);
    },
  });

/** A folder or file of a workspace, from its root. */
export function normalizeScopePrefix(value: unknown): string {
  if (typeof value !== "string" || /[\0\\]|^\//.test(value)) throw new Error("资源 scope 前缀非法");
  const path = value.trim();
  // Compares whole segments: "a/../b" is refused, but a name such as "..a" is allowed.
  if (path === "" || path.split("/").some((segment) => segment === "." || segment === "..")) {
    throw new Error("资源 scope 前缀必须是相对路径");
  }
  // " notes//a/ " has been trimmed by now and becomes "notes/a".
  const normalized = path.replace(/\/+/g, "/").replace(/\/$/, "");
  if (normalized === "" || normalized.includes(":")) throw new Error("资源 scope 前缀非法");
  return normalized;
}
