/**
 * The presets of one workspace as they lie in its folder: `presets/<id>.json` for each and `presets/_config.json`, or
 * all in one file as earlier versions had it. Reading never fails on a bad file; it tells which ones it passed over.
 */
import { existsSync, lstatSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { fileStamp, onceAMoment } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { BUILTIN_PRESET_STANDARD, type AgentPreset, type WorkspacePresets } from "@riziro/shared/presets";
import { faultOf, isPresetId, presetFrom, textsOf } from "./stored-preset";

export const CONFIG_FILE = "_config.json";
export const LEGACY_FILE = "agent-presets.json";
export const CONFIG_SCHEMA = "riziro.presets/1";
export const PRESET_SCHEMA = "riziro.preset/1";
const LARGEST_BYTES = 4 * 2 ** 20;

export interface WorkspacePresetConfig extends WorkspacePresets {
  defaultPresetId: string;
  /** As it is stored, unchecked. */
  defaultPresetReference?: unknown;
  defaultPresetExplicitlyCleared?: true;
}

interface PresetStoreDiagnostic {
  kind: "invalid-file" | "unknown-schema";
  ref: string;
  detail: string;
}

export interface PresetSource {
  /** None when it stood in the one file of earlier versions. */
  fileName?: string;
  stored: Record<string, unknown>;
  /** The preset comes from a newer version: it can be used, and must stay as it is. */
  isReadOnly: boolean;
}

export interface WorkspacePresetFiles {
  config: WorkspacePresetConfig;
  /** The configuration's document with all of its keys, also those that we do not know. */
  document: Record<string, unknown>;
  /** What each preset was read from, by its id. */
  sources: ReadonlyMap<string, PresetSource>;
  /** All was read from the one file of earlier versions. */
  isLegacy: boolean;
  /** Why nothing may be written. */
  refusal?: string;
  diagnostics: PresetStoreDiagnostic[];
}

/** Changes whenever reading would give something else. */
export const signatureOf = onceAMoment((configDir) => {
  const names = [LEGACY_FILE, ...jsonFilesIn(join(configDir, "presets")).map((name) => join("presets", name))];
  return names.map((name) => `${name}@${fileStamp(join(configDir, name))}`).join("|");
});

/** No link, pipe or device stands in the place of anything that would be read. */
export const holdsOnlyFiles = onceAMoment((configDir) => {
  const entryAt = (...names: string[]) => lstatSync(join(configDir, ...names), { throwIfNoEntry: false });
  if ([".", "presets"].some((name) => entryAt(name)?.isDirectory() === false)) return false;
  const files = [".lock", ...jsonFilesIn(join(configDir, "presets"))].map((name) => join("presets", name));
  return [LEGACY_FILE, ...files].every((name) => entryAt(name)?.isFile() !== false);
});

export function readWorkspacePresetFiles(configDir: string, workspaceSlug: string): WorkspacePresetFiles {
  const folder = join(configDir, "presets");
  const isLegacy = !existsSync(join(folder, CONFIG_FILE)) && existsSync(join(configDir, LEGACY_FILE));
  const diagnostics: PresetStoreDiagnostic[] = [];
  const [name, path] = isLegacy
    ? [LEGACY_FILE, join(configDir, LEGACY_FILE)]
    : [CONFIG_FILE, join(folder, CONFIG_FILE)];

  const stored = existsSync(path) ? readJson(path) : {};
  const { presets: inline, ...document } = isRecord(stored) ? stored : ({} as Record<string, unknown>);
  let reason: string | undefined;
  if (!isRecord(stored)) {
    reason = stored === undefined ? `${name} 无法解析` : `${name} 不是 JSON 对象`;
    diagnostics.push({
      kind: "invalid-file",
      ref: name,
      detail: stored === undefined ? "invalid-json" : "not-an-object",
    });
  } else if (!isLegacy && (stored.schema ?? CONFIG_SCHEMA) !== CONFIG_SCHEMA) {
    reason = `未知 schema: ${String(stored.schema)}`;
    diagnostics.push({ kind: "unknown-schema", ref: name, detail: String(stored.schema) });
  }

  const candidates = isLegacy
    ? (Array.isArray(inline) ? (inline as unknown[]) : []).map((value) => ({ ref: name, value }))
    : jsonFilesIn(folder).flatMap((ref) => (ref === CONFIG_FILE ? [] : { ref, value: readJson(join(folder, ref)) }));
  const sources = new Map<string, PresetSource>();
  for (const { ref, value } of candidates) {
    const id = isRecord(value) ? String(value.id).trim() : "";
    const fault = isPresetId(ref.slice(0, -".json".length)) ? faultOf(value) : "invalid-filename";
    if (fault || sources.has(id)) {
      diagnostics.push({ kind: "invalid-file", ref, detail: fault ?? "duplicate-id" });
      continue;
    }
    const stored = value as Record<string, unknown>;
    const isReadOnly = !isLegacy && (stored.schema ?? PRESET_SCHEMA) !== PRESET_SCHEMA;
    if (isReadOnly) diagnostics.push({ kind: "unknown-schema", ref, detail: String(stored.schema) });
    sources.set(id, { ...(!isLegacy && { fileName: ref }), stored, isReadOnly });
  }
  const presets = [...sources.values()].map(({ stored }) => presetFrom(stored, { scope: "workspace", workspaceSlug }));

  return {
    config: configFrom(document, presets),
    document,
    sources,
    isLegacy,
    ...(reason && { refusal: `预设目录为只读（${reason}），请升级 Riziro 或手工修复 ${path}` }),
    diagnostics,
  };
}

export function configFrom(document: Record<string, unknown>, presets: AgentPreset[]): WorkspacePresetConfig {
  const { defaultPresetId, defaultPresetReference } = document;
  const isCleared = document.defaultPresetExplicitlyCleared === true;
  const unnamedDefault = isCleared ? "" : BUILTIN_PRESET_STANDARD;
  return {
    presets,
    defaultPresetId: typeof defaultPresetId === "string" ? defaultPresetId.trim() : unnamedDefault,
    defaultPresetReference,
    ...(isCleared && { defaultPresetExplicitlyCleared: true }),
    disabledGlobalPresetIds: textsOf(document.disabledGlobalPresetIds),
    disabledWorkspacePresetIds: textsOf(document.disabledWorkspacePresetIds).filter((id) =>
      presets.some((preset) => preset.id === id),
    ),
  };
}

/** Undefined when it cannot be read. */
export function readJson(path: string): unknown {
  try {
    const found = statSync(path);
    // The host would stand still for ever in front of a pipe.
    if (!found.isFile() || found.size > LARGEST_BYTES) return undefined;
    const value: unknown = JSON.parse(readFileSync(path, "utf8").trim());
    return isDeeperThan(DEEPEST, value) ? undefined : value;
  } catch {
    return undefined;
  }
}

/** What we do not know is carried along, also to pages, and nothing could walk through ten thousand levels of it. */
const DEEPEST = 32;

const isDeeperThan = (levels: number, value: unknown): boolean =>
  typeof value === "object" &&
  value !== null &&
  (levels === 0 || Object.values(value).some((one) => isDeeperThan(levels - 1, one)));

function jsonFilesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith(".json"))
      .sort();
  } catch {
    return [];
  }
}
