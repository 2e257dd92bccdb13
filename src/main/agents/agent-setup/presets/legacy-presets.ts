/**
 * Earlier versions let a workspace hold edited copies of the built-in presets under the built-in ids, all in one file.
 * This gives such copies ids of their own, and says which.
 */
import { randomUUID } from "node:crypto";
import { isRecord } from "@riziro/shared";
import {
  BUILTIN_AGENT_PRESETS,
  BUILTIN_PRESET_STANDARD,
  toPresetDraft,
  validatePresetReference,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import { isBuiltinId, presetFrom, storedPreset, textsOf } from "./stored-preset";

/**
 * `presetId` is missing when the trouble concerns the file as a whole, as with doubled ids. For a
 * copy that was given a new id it holds the new one, for a broken built-in entry the old one.
 */
export interface LegacyDiagnostic {
  presetId?: string;
  status: "id-conflict" | "builtin-corrupt" | "invalid-base";
  reason: string;
}

interface MigratedPresets {
  document: Record<string, unknown>;
  /** Old id to new id. */
  newIds: ReadonlyMap<string, string>;
  diagnostics: LegacyDiagnostic[];
}

type Entry = Record<string, unknown> & { id: string; name: string };

const isWhole = (entry: unknown): entry is Entry => isRecord(entry) && textsOf([entry.id, entry.name]).length === 2;
const PROTECTED = "内置 ID 内容与官方基线不一致，已保护为 workspace 预设";
const CIRCULAR = "检测到预设继承循环，保留原基座字段并禁止静默修复";

/**
 * A built-in id always leads to the built-in preset, with its present version. For an edited copy
 * the caller must therefore pass the new id, or the reference would point past the copy.
 */
export function referenceById(presetId: string, workspaceSlug: string): PresetReference {
  const builtin = BUILTIN_AGENT_PRESETS.find(({ id }) => id === presetId);
  return builtin
    ? { presetId, presetScope: "builtin-meta", presetVersion: builtin.version! }
    : { presetId, presetScope: "workspace", workspaceSlug };
}

/**
 * Undefined when the file holds no presets. Throws when only a person can say what is meant; `report` hears why.
 * `newIdOf` knows the ids that an earlier try has given.
 */
export function migrateLegacyPresets(
  former: Record<string, unknown>,
  slug: string,
  report: (diagnostic: LegacyDiagnostic) => void,
  newIdOf: (id: string) => string | undefined,
): MigratedPresets | undefined {
  if (former.presets === undefined) return undefined;
  if (!Array.isArray(former.presets)) throw new Error("presets 不是数组");
  const entries = former.presets.filter(isWhole);
  const broken = former.presets.filter((entry) => !isWhole(entry));
  // A broken entry can be given up only under a built-in id, because the built-in preset takes its
  // place. For any other the content would be lost, so the migration stops before it has produced
  // anything.
  if (!broken.every((entry) => isRecord(entry) && isBuiltinId(String(entry.id)))) {
    throw new Error("存在无法识别且缺少必要字段的损坏预设");
  }
  const ids = entries.map(({ id }) => id);
  // Keeps each id that has occurred earlier, and names it once: [a, b, a, a] gives "a". References
  // of old hold no more than the id, so they could not be assigned to one of two such presets.
  const doubled = [...new Set(ids.filter((id, index) => ids.indexOf(id) !== index))].join(", ");
  if (doubled) {
    const reason = `旧配置包含重复预设 ID（${doubled}），旧裸引用无法精确消歧；已保留源文件，需人工处理后重试`;
    report({ status: "id-conflict", reason });
    throw new Error(`存在无法精确消歧的重复预设 ID: ${doubled}`);
  }

  const diagnostics: LegacyDiagnostic[] = broken.map((entry) => ({
    presetId: String((entry as Record<string, unknown>).id),
    status: "builtin-corrupt",
    reason: "内置预设字段损坏，已备份原配置并恢复为 builtin-meta 引用",
  }));
  const newIds = new Map<string, string>();
  const switchedOff = new Set(textsOf(former.disabledGlobalPresetIds));
  // Unedited copies are dropped in favour of the built-in preset itself. If one was switched off
  // in the workspace, its id moves to the switched-off list, or else the preset would come back
  // enabled.
  const kept = entries.filter((entry) => {
    if (!isUneditedBuiltin(entry, slug)) return true;
    if (entry.enabledInWorkspace === false) switchedOff.add(entry.id);
    return false;
  });
  // What is left under a built-in id is an edited copy. An id from an earlier try is used again,
  // so that references already moved to it still hold; a random one would leave them without a
  // target.
  for (const { id } of kept) if (isBuiltinId(id)) newIds.set(id, newIdOf(id) ?? randomUUID());

  const presets = kept.map((entry) => {
    const id = newIds.get(entry.id) ?? entry.id;
    const marks: LegacyDiagnostic[] = [];
    // Worked out from the old ids. A base with a built-in id thus means the built-in preset, also
    // when this workspace had an edited copy of it.
    const base = baseOf(entry, entries, slug);
    if (entry.basePresetId && !base) {
      marks.push({ presetId: id, status: "invalid-base", reason: `无法解析旧基座: ${String(entry.basePresetId)}` });
    } else if (isCircular(entry, entries)) marks.push({ presetId: id, status: "invalid-base", reason: CIRCULAR });
    if (id !== entry.id) marks.push({ presetId: id, status: "builtin-corrupt", reason: PROTECTED });
    diagnostics.push(...marks);
    // The entry has room for one mark and takes the last, so the notice about the new id outweighs
    // that about the base. `diagnostics` has both.
    const { status: migrationStatus, reason: migrationReason } = marks.at(-1) ?? {};
    return storedPreset({
      ...entry,
      id,
      isBuiltin: false,
      ...(base && { basePresetReference: base }),
      ...(migrationStatus && { migrationStatus, migrationReason }),
    });
  });

  // Without a stored default the standard preset counts as chosen. If the default was an edited
  // copy it follows to the new id and becomes a workspace reference; if the copy was unedited, the
  // id stays and the reference is to the built-in preset.
  const formerDefault = typeof former.defaultPresetId === "string" ? former.defaultPresetId : BUILTIN_PRESET_STANDARD;
  const defaultPresetId = newIds.get(formerDefault) ?? formerDefault;
  return {
    newIds,
    diagnostics,
    document: {
      ...former,
      presets,
      defaultPresetId,
      ...(defaultPresetId && { defaultPresetReference: referenceById(defaultPresetId, slug) }),
      migrationDiagnostics: diagnostics,
      disabledGlobalPresetIds: [...switchedOff],
    },
  };
}

function isUneditedBuiltin(entry: Entry, workspaceSlug: string): boolean {
  const builtin = BUILTIN_AGENT_PRESETS.find(({ id }) => id === entry.id);
  // Each version has texts of its own. A preset that nobody has edited tells of no time.
  if (builtin && entry.updatedAt === 0) return true;
  // Both sides go through `toPresetDraft` before they are compared as text, so differences in
  // fields that a draft does not carry do not count as edits.
  const contentOf = (preset: AgentPreset) => JSON.stringify(toPresetDraft(preset));
  return (
    builtin !== undefined && contentOf(presetFrom(entry, { scope: "workspace", workspaceSlug })) === contentOf(builtin)
  );
}

/**
 * A full reference takes precedence over a bare id. A bare id that is neither built-in nor in this
 * file gives undefined, which the caller marks as an invalid base.
 */
function baseOf({ basePresetReference, basePresetId }: Entry, entries: readonly Entry[], slug: string) {
  if (basePresetReference) return validatePresetReference(basePresetReference as PresetReference, slug);
  if (typeof basePresetId !== "string" || !basePresetId) return undefined;
  const isKnown = isBuiltinId(basePresetId) || entries.some(({ id }) => id === basePresetId);
  return isKnown ? referenceById(basePresetId, slug) : undefined;
}

/**
 * Follows the bases until one is built-in or cannot be found. True only for entries that are on
 * the loop themselves: with A based on B, B on C and C on B, the walk from A meets B again and
 * gives false, while those from B and C give true. `seen` is what ends the walk in such a loop.
 */
function isCircular(start: Entry, entries: readonly Entry[]): boolean {
  const seen = new Set<string>();
  let current: Entry | undefined = start;
  while (current && !isBuiltinId(String(current.basePresetId))) {
    if (seen.has(current.id)) return current.id === start.id;
    seen.add(current.id);
    const baseId: unknown = current.basePresetId;
    current = entries.find(({ id }) => id === baseId);
  }
  return false;
}
