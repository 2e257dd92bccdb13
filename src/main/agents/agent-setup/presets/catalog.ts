/** The presets of all three scopes as one workspace sees them. Nothing is held: the files say what there is. */
import { isRecord } from "@riziro/shared";
import {
  buildAgentPresetPolicy,
  presetReferenceTo,
  PresetResolutionError,
  presetScopeOf,
  resolvePresetReference,
  type AgentPreset,
  type PresetReference,
  type PresetScope,
  type PresetStoreView,
} from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import { allPresets, defaultPreset } from "./choice";
import type { PresetBinding, PresetHolder } from "./interface";
import { openGlobalPresetFile } from "./global-file";
import { withApprovedPresets } from "./project-presets";
import { holdsOnlyFiles, LEGACY_FILE } from "./workspace-files";
import { createPresetFileStore } from "./workspace-store";

/** The ways to models that this computer has. */
interface ChannelsPort {
  /** Where a channel leads, without any key. Undefined for one that is not here. */
  addressOf(channelId: string): string | undefined;
  /** A channel that leads there and has the model. */
  idAt(address: string, modelId: string): string | undefined;
}

export interface CatalogPorts {
  channels: ChannelsPort;
  globalPresetsPath: string;
  sessions: Pick<Sessions, "getWorkspace" | "listWorkspaces" | "approvals" | "workspaceConfigDir">;
}

const ELSEWHERE = "项目里现在没有它，可能在另一个分支上。请切换到有它的分支，或改用其他预设";

export type PresetCatalog = ReturnType<typeof createPresetCatalog>;

export function createPresetCatalog({ globalPresetsPath, sessions, channels }: CatalogPorts) {
  const global = openGlobalPresetFile(globalPresetsPath);
  const isProject = (slug: string | undefined) =>
    sessions.listWorkspaces().some((workspace) => workspace.slug === slug && workspace.rootPath);
  const files = createPresetFileStore((slug) => {
    const configDir = sessions.workspaceConfigDir(slug);
    // A project's folder comes from others. Through a link we would read, or write, what is not the project's.
    return configDir && isProject(slug) && !holdsOnlyFiles(configDir) ? undefined : configDir;
  });
  const workspaces = withApprovedPresets(files, sessions);
  const view: PresetStoreView = { readGlobal: global.read, readWorkspace: (slug) => workspaces.read(slug).config };

  const listAll = (slug: string | undefined) => allPresets(slug, global.read(), workspaces.read(slug).config);
  const resolve = (reference: PresetReference, slug: string | undefined) =>
    withOwnChannel(resolvePresetReference(reference, slug, view));

  /** A colleague's preset names a channel by its id on their computer. */
  function withOwnChannel(preset: Readonly<AgentPreset>): Readonly<AgentPreset> {
    const { channelId, channelAddress, modelId } = preset;
    if (!channelId || !channelAddress || !modelId || channels.addressOf(channelId) !== undefined) return preset;
    const ownId = channels.idAt(channelAddress, modelId);
    return ownId ? Object.freeze({ ...preset, channelId: ownId }) : preset;
  }

  /**
   * Where a missing preset is. One that somebody works with cannot be deleted here, so a project that lacks it is on
   * another branch, or has lost it to a colleague.
   */
  const isElsewhere = (slug: string | undefined, scope: PresetScope | undefined) =>
    (scope === undefined || scope === "workspace") && isProject(slug);

  /** What a project names for those who name none. It can be missing; a colleague's global one always is. */
  function defaultIdIn(slug: string | undefined): string | undefined {
    if (!isProject(slug)) return undefined;
    const { defaultPresetId, defaultPresetReference } = workspaces.read(slug).config;
    const isGlobal = isRecord(defaultPresetReference) && defaultPresetReference["presetScope"] === "user-global";
    return isGlobal ? undefined : defaultPresetId;
  }

  /** Why a preset may be missing although nobody deleted it. */
  function damageOf(slug: string | undefined, presetId: string, scope: PresetScope | undefined): string | undefined {
    const isWaiting = scope !== "user-global" && workspaces.read(slug).waiting.some(({ id }) => id === presetId);
    if (isWaiting) return "它来自项目，内容还没有得到你的确认。请查看项目的请求，或改用其他预设";
    const ownFiles = [`${presetId}.json`, LEGACY_FILE];
    const file = workspaces.read(slug).diagnostics.find(({ ref }) => ownFiles.includes(ref))?.ref;
    if (file && scope !== "user-global") return `预设文件 ${file} 已损坏，请修复它或改用其他预设`;
    const damage = scope === "workspace" ? undefined : global.read().damage;
    return damage ?? (isElsewhere(slug, scope) ? ELSEWHERE : undefined);
  }

  return {
    global,
    workspaces,
    view,
    listAll,
    resolve,
    slugOf: ({ workspaceId }: PresetHolder) => (workspaceId ? sessions.getWorkspace(workspaceId)?.slug : undefined),
    defaultOf: (slug: string | undefined) => defaultPreset(listAll(slug), workspaces.read(slug).config),

    /**
     * What a preset comes to, whether it is switched off or not even stored; or what another one comes to that is built
     * on it. Throws when a base leads nowhere.
     */
    effectOf(
      preset: AgentPreset,
      slug: string | undefined,
      reference = presetReferenceTo(preset, slug),
    ): Readonly<AgentPreset> {
      const scope = presetScopeOf(preset);
      const withIt = (presets: readonly AgentPreset[], place: PresetScope) =>
        place === scope ? [preset, ...presets] : presets;
      return resolvePresetReference(reference, slug, {
        readGlobal: () => ({ presets: withIt(global.read().presets, "user-global"), workspaceScopes: {} }),
        readWorkspace: (named) => ({
          presets: withIt(workspaces.read(named).config.presets, "workspace"),
          disabledGlobalPresetIds: [],
          disabledWorkspacePresetIds: [],
        }),
      });
    },

    /** Also one that is switched off, or whose base is broken: that is no reason to keep it. */
    find(reference: PresetReference): AgentPreset {
      const { presetId, presetScope, workspaceSlug } = reference;
      const preset = listAll(workspaceSlug).find((one) => one.id === presetId && presetScopeOf(one) === presetScope);
      if (preset) return preset;
      throw new PresetResolutionError("PRESET_NOT_FOUND", `预设不存在: ${presetScope}/${presetId}`);
    },

    bindingTo(presetReference: PresetReference, slug: string | undefined): Required<PresetBinding> {
      const { preset, permissionMode } = buildAgentPresetPolicy(resolve(presetReference, slug), presetReference);
      return { presetId: preset.id, presetReference, permissionMode, permissionModeSource: "preset" };
    },

    isElsewhere,
    channels,

    defaultIdIn,
    damageOf,

    /** The project's own default, while nobody can have it although nobody deleted it. */
    missingDefaultOf(slug: string | undefined): PresetReference | undefined {
      const presetId = defaultIdIn(slug);
      const isThere = !slug || !presetId || listAll(slug).some(({ id }) => id === presetId);
      if (isThere || !damageOf(slug, presetId, "workspace")) return undefined;
      return { presetId, presetScope: "workspace", workspaceSlug: slug };
    },
  };
}
