/*
 * Keeps the person's decisions about plugins in one JSON document, keyed by plugin id. Reading
 * goes through readRegistry, which rebuilds each entry from checked fields, and a change writes
 * the whole list again with its schema version.
 */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { InstalledPlugin, PluginPagePreference } from "@riziro/shared/messages";
import { isPluginId } from "./manifest";

/** What the person has decided about a plugin, beside its folder. */
export type RegistryEntry = Omit<InstalledPlugin, "manifest">;

export type PluginRegistry = ReturnType<typeof createPluginRegistry>;

const SCHEMA_VERSION = 1;
/**
 * A new preference in the type does not compile until it is listed here.
 */
const PREFERENCES = { sidebar: true, tab: true, hidden: true } satisfies Record<PluginPagePreference, true>;
export const isPagePreference = (value: unknown): value is PluginPagePreference =>
  typeof value === "string" && Object.hasOwn(PREFERENCES, value);

export function createPluginRegistry(path: string) {
  const document = createJsonDocument<Record<string, RegistryEntry>>({
    path,
    initial: () => ({}),
    parse: readRegistry,
    encode: (plugins) => JSON.stringify({ schemaVersion: SCHEMA_VERSION, plugins }, null, 2),
  });

  return {
    entryOf: (id: string): RegistryEntry | undefined => document.read().value[id],
    // Replaces the entry as a whole. A caller that changes one field must pass the others along.
    set(id: string, entry: RegistryEntry): void {
      document.write({ ...document.read().value, [id]: entry });
    },
    remove(id: string): void {
      const { [id]: _, ...others } = document.read().value;
      document.write(others);
    },
  };
}

/**
 * Throws if the document as a whole has another shape or version, but passes over single entries
 * with an invalid id or a value that is no record. One bad entry does not cost the others.
 */
export function readRegistry(stored: unknown): Record<string, RegistryEntry> {
  if (!isRecord(stored) || stored.schemaVersion !== SCHEMA_VERSION || !isRecord(stored.plugins)) {
    throw new Error("不是插件列表");
  }
  const entries = Object.entries(stored.plugins).filter(([id, entry]) => isPluginId(id) && isRecord(entry));
  return Object.fromEntries(entries.map(([id, entry]) => [id, readEntry(entry as Record<string, unknown>)]));
}

function readEntry({ enabled, installedAt, updatedAt, pagePlacements }: Record<string, unknown>): RegistryEntry {
  const placements = Object.entries(isRecord(pagePlacements) ? pagePlacements : {}).filter(([, place]) =>
    isPagePreference(place),
  );
  // Only a literal true enables a plugin. A missing time becomes the present one, and
  // pagePlacements is left out when no valid preference remains.
  return {
    enabled: enabled === true,
    installedAt: typeof installedAt === "number" ? installedAt : Date.now(),
    updatedAt: typeof updatedAt === "number" ? updatedAt : Date.now(),
    ...(placements.length > 0 && {
      pagePlacements: Object.fromEntries(placements) as Record<string, PluginPagePreference>,
    }),
  };
}

export function newEntry(): RegistryEntry {
  const now = Date.now();
  return { enabled: true, installedAt: now, updatedAt: now };
}
