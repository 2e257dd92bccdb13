/*
 * Reads the presets of a workspace through a cache and writes changes to them as a set of file
 * exchanges. A write takes the folder's lock, reads afresh, lets the caller derive a change from
 * that state, turns it into a list of files to write or remove, and carries the list out with a
 * way back. Refusals come while the list is being made, so they leave the disk untouched. Reads
 * and writes share one cache, keyed by configuration folder and valid as long as the folder's
 * signature stays the same.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync, endMoment } from "@riziro/storage/files";
import { PresetResolutionError, type AgentPreset, type PresetReference } from "@riziro/shared/presets";
import { whileLocked } from "./folder-lock";
import { storedPreset } from "./stored-preset";
import {
  CONFIG_FILE,
  CONFIG_SCHEMA,
  configFrom,
  LEGACY_FILE,
  PRESET_SCHEMA,
  readWorkspacePresetFiles,
  signatureOf,
  type PresetSource,
  type WorkspacePresetFiles,
} from "./workspace-files";

export type PresetFileStore = ReturnType<typeof createPresetFileStore>;

/** What is not named stays as it is. */
export interface WorkspacePresetChange {
  /** All that there shall be. */
  presets?: readonly AgentPreset[];
  /** Null: the workspace has no default, although it could have one. */
  defaultReference?: PresetReference | null;
  disabledGlobalPresetIds?: readonly string[];
  disabledWorkspacePresetIds?: readonly string[];
}

/**
 * Shared by all callers that name no existing workspace, so nobody may alter it. Its default is
 * the built-in standard preset, as `configFrom` gives for an empty document.
 */
const NO_WORKSPACE: WorkspacePresetFiles = {
  config: configFrom({}, []),
  document: {},
  sources: new Map(),
  isLegacy: false,
  diagnostics: [],
};

/** `configDirOf` knows only the slugs of workspaces that exist. */
export function createPresetFileStore(configDirOf: (slug: string) => string | undefined) {
  const cache = new Map<string, { signature: string; files: WorkspacePresetFiles }>();

  function read(slug: string | undefined): WorkspacePresetFiles {
    const configDir = slug && configDirOf(slug);
    if (!slug || !configDir) return NO_WORKSPACE;
    // Taken before the files are read: if one changes in between, the stored signature is already
    // out of date, and a later read goes to the disk again.
    const signature = signatureOf(configDir);
    const known = cache.get(configDir);
    if (known?.signature === signature) return known.files;
    const files = readWorkspacePresetFiles(configDir, slug);
    // Reached only when the cache does not answer, so an unchanged bad file is not reported at
    // every read.
    for (const { ref, detail } of files.diagnostics) console.warn(`[Agent 预设] 无法使用 ${slug}/${ref}: ${detail}`);
    cache.set(configDir, { signature, files });
    return files;
  }

  /** `change` sees what lies there at the moment of writing. Answers what lies there afterwards. */
  async function write(
    slug: string,
    operation: string,
    change: (files: WorkspacePresetFiles) => WorkspacePresetChange,
  ): Promise<WorkspacePresetFiles> {
    const configDir = configDirOf(slug);
    if (!configDir) throw new PresetResolutionError("PRESET_WORKSPACE_REQUIRED", `Agent 工作区不存在: ${slug}`);
    const folder = join(configDir, "presets");
    return whileLocked(folder, operation, () => {
      const files = read(slug);
      // Comes before `change` is called: a configuration that could not be understood must not be
      // overwritten.
      if (files.refusal) throw new PresetResolutionError("PRESET_WRITE_FAILED", files.refusal);
      exchangeFiles(folder, filesAfter(folder, files, change(files)));
      return read(slug);
    });
  }

  return { read, write };
}

/** Without a text the file goes. */
type Exchange = [fileName: string, text: string | undefined];

const asJson = (value: object) => JSON.stringify(value, null, 2);

/** Who asks for it must not think that it was done. */
function refuseNewer({ fileName }: PresetSource, presetId: string): never {
  const message = `预设文件 schema 版本未知，已按只读处理，拒绝改写: ${fileName}`;
  throw new PresetResolutionError("PRESET_WRITE_FAILED", message, { presetId, reason: "read-only-schema" });
}

function filesAfter(folder: string, files: WorkspacePresetFiles, change: WorkspacePresetChange): Exchange[] {
  const { config, document, sources, isLegacy } = files;
  const presets = change.presets ?? config.presets;
  const written = presets.flatMap((preset): Exchange[] => {
    const source = sources.get(preset.id);
    const former = config.presets.find(({ id }) => id === preset.id);
    // Compared as JSON text, so a different order of keys counts as a change too.
    const isChanged = !former || asJson(former) !== asJson(preset);
    if (isChanged && source?.isReadOnly) refuseNewer(source, preset.id);
    const fileName = source?.fileName ?? `${preset.id}.json`;
    // Unchanged presets are not rewritten. From the one file of earlier versions, though, even
    // these need a file of their own, unless one of that name is there already.
    if (!isChanged && (!isLegacy || existsSync(join(folder, fileName)))) return [];
    // An unchanged preset is written from what was stored, not from the form it was read into.
    return [[fileName, asJson({ schema: PRESET_SCHEMA, ...storedPreset(isChanged ? preset : source!.stored) })]];
  });
  const removed = [...sources].flatMap(([id, source]): Exchange[] => {
    if (presets.some((preset) => preset.id === id)) return [];
    if (source.isReadOnly) refuseNewer(source, id);
    // A preset from the one file of earlier versions has no file to remove; leaving it out of
    // `written` is enough.
    return source.fileName ? [[source.fileName, undefined]] : [];
  });

  const { defaultReference } = change;
  // Undefined adds no keys, so the document's own default stays. Null sets the id and reference to
  // undefined, which JSON.stringify leaves out, and stores the cleared flag instead.
  const ofDefault = defaultReference !== undefined && {
    defaultPresetId: defaultReference?.presetId,
    defaultPresetReference: defaultReference ?? undefined,
    defaultPresetExplicitlyCleared: defaultReference ? undefined : true,
  };
  // Ids of presets that are gone after this change are filtered out below.
  const disabledOwn = change.disabledWorkspacePresetIds ?? config.disabledWorkspacePresetIds;
  const ours = {
    schema: CONFIG_SCHEMA,
    ...ofDefault,
    disabledGlobalPresetIds: change.disabledGlobalPresetIds ?? config.disabledGlobalPresetIds,
    disabledWorkspacePresetIds: disabledOwn.filter((id) => presets.some((preset) => preset.id === id)),
    migrationDiagnostics: undefined,
    legacySource: isLegacy ? { file: LEGACY_FILE, importedAt: new Date().toISOString() } : document.legacySource,
  };
  // The configuration comes after the presets: once it is there, nobody reads the one file of earlier versions any more.
  return [...written, [CONFIG_FILE, asJson({ ...ours, ...document, ...ours })], ...removed];
}

/** All of it, or nothing: a failure puts back what was there. */
function exchangeFiles(folder: string, exchanges: readonly Exchange[]): void {
  const undo: (() => void)[] = [];
  try {
    for (const [fileName, text] of exchanges) {
      const path = join(folder, fileName);
      const former = existsSync(path) ? readFileSync(path) : undefined;
      // Also true when a file to be removed is already absent, as both sides are undefined then.
      if (former?.toString() === text) continue;
      // Noted before the file is touched, so that a write failing halfway is undone too. The
      // newest goes to the front: after A, B and C, the way back is C, B, A. A file that was not
      // there before is removed again.
      undo.unshift(() => (former ? atomicWriteFileSync(path, former) : rmSync(path, { force: true })));
      if (text === undefined) rmSync(path, { force: true });
      else atomicWriteFileSync(path, text);
    }
  } catch (error) {
    for (const putBack of undo) {
      // Each step has its own catch, so one that fails does not keep the others from being put
      // back.
      try {
        putBack();
      } catch (failure) {
        console.error(`[Agent 预设] 无法恢复写入前的文件: ${folder}`, failure);
      }
    }
    throw new PresetResolutionError("PRESET_WRITE_FAILED", `工作区预设写入失败: ${(error as Error).message}`);
  } finally {
    // Runs after success and failure alike, and before `write` reads the folder again for its
    // answer.
    endMoment();
  }
}
