/*
 * Reads a workspace's preset files and writes its choice of default preset. Results of reading are
 * cached per configuration folder and reused while the folder's signature stays the same. A write
 * takes the lock on the presets folder, reads the current state through the same cache, and then
 * writes the configuration, preceded by one file per preset if the presets still come from the
 * legacy file.
 */
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "@riziro/session-store/files";
import { PresetResolutionError, type PresetReference } from "@riziro/shared/presets";
import { whileLocked } from "./folder-lock";
import {
  CONFIG_FILE,
  CONFIG_SCHEMA,
  configFrom,
  LEGACY_FILE,
  PRESET_SCHEMA,
  readWorkspacePresetFiles,
  signatureOf,
  type WorkspacePresetFiles,
} from "./workspace-files";

export type PresetFileStore = ReturnType<typeof createPresetFileStore>;

/**
 * One object serves every read without a workspace, so callers must not change what they get; the
 * same goes for cached results.
 */
const NO_WORKSPACE: WorkspacePresetFiles = { config: configFrom({}, []), document: {}, diagnostics: [] };

/** `configDirOf` knows only the slugs of workspaces that exist. */
export function createPresetFileStore(configDirOf: (slug: string) => string | undefined) {
  const cache = new Map<string, { signature: string; files: WorkspacePresetFiles }>();

  function read(slug: string | undefined): WorkspacePresetFiles {
    const configDir = slug && configDirOf(slug);
    if (!slug || !configDir) return NO_WORKSPACE;
    // Taken before the files are read: if one changes in between, the entry carries the older
    // signature and the next read starts afresh.
    const signature = signatureOf(configDir);
    const known = cache.get(configDir);
    if (known?.signature === signature) return known.files;
    const files = readWorkspacePresetFiles(configDir, slug);
    for (const { ref, detail } of files.diagnostics) console.warn(`[Agent 预设] 无法使用 ${slug}/${ref}: ${detail}`);
    cache.set(configDir, { signature, files });
    return files;
  }

  /** Without a reference the workspace has no default, although it could have one. */
  async function writeDefault(slug: string, reference: PresetReference | undefined): Promise<void> {
    const configDir = configDirOf(slug);
    if (!configDir) throw new PresetResolutionError("PRESET_WORKSPACE_REQUIRED", `Agent 工作区不存在: ${slug}`);
    const folder = join(configDir, "presets");
    await whileLocked(folder, "setDefaultPreset", () => {
      // Read inside the lock, so the new configuration builds on what is there when the turn
      // comes.
      const { config, document, legacyPresets, refusal } = read(slug);
      if (refusal) throw new PresetResolutionError("PRESET_WRITE_FAILED", refusal);
      // These keys go around document in the spread below: the first time they set the order, the
      // second time the values. JSON.stringify drops undefined, so clearing the default removes
      // defaultPresetId and defaultPresetReference and leaves defaultPresetExplicitlyCleared as
      // true.
      const ours = {
        schema: CONFIG_SCHEMA,
        defaultPresetId: reference?.presetId,
        defaultPresetReference: reference,
        defaultPresetExplicitlyCleared: reference ? undefined : true,
        disabledGlobalPresetIds: config.disabledGlobalPresetIds,
        disabledWorkspacePresetIds: config.disabledWorkspacePresetIds,
        migrationDiagnostics: undefined,
        legacySource: legacyPresets
          ? { file: LEGACY_FILE, importedAt: new Date().toISOString() }
          : document.legacySource,
      };
      // The configuration comes last: once it is there, nobody reads the one file of earlier versions any more.
      writeAll(folder, [
        ...(legacyPresets ?? []).map(presetFile).filter(([name]) => !existsSync(join(folder, name))),
        [CONFIG_FILE, { ...ours, ...document, ...ours }],
      ]);
    });
  }

  return { read, writeDefault };
}

type JsonFile = [name: string, content: object];

function presetFile({
  scope: _scope,
  workspaceSlug: _slug,
  schema: _schema,
  ...preset
}: Record<string, unknown>): JsonFile {
  // An id of " a " gives the file a.json; only the name is trimmed, the stored id stays as it was.
  return [`${String(preset.id).trim()}.json`, { schema: PRESET_SCHEMA, ...preset }];
}

/** A failure leaves none of the files that were new. */
function writeAll(folder: string, files: JsonFile[]): void {
  const created: string[] = [];
  try {
    for (const [name, content] of files) {
      const path = join(folder, name);
      // Noted before the write, so a file whose own write fails is removed too; force lets rmSync
      // pass over one that never came to be. A file that existed before is not on the list and is
      // not deleted.
      if (!existsSync(path)) created.push(path);
      atomicWriteFileSync(path, JSON.stringify(content, null, 2));
    }
  } catch (error) {
    for (const path of created) rmSync(path, { force: true });
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `工作区预设写入失败: ${(error as Error).message}`);
  }
}
