/** Sessions take a preset: what they get with it, and what becomes of those that nobody has used yet. */
import { DEFAULT_PERMISSION_MODE, stricterPermissionMode, type PermissionMode } from "@riziro/shared/permissions";
import {
  presetIdentity,
  presetReferenceTo,
  PresetResolutionError,
  validatePresetReference,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import type { Sessions, StoredAgentSession, UpdateOptions } from "../../../workplace/sessions";
import type { PresetCatalog } from "./catalog";
import { isUsable } from "./choice";
import type { PresetBinding } from "./interface";
import { isSamePreset } from "./references";

export type PresetBindings = ReturnType<typeof createPresetBindings>;
type SessionsPort = Pick<Sessions, "getSession" | "listSessions" | "updateSession">;

export interface ModelChoice {
  channelId: string;
  modelId: string;
}

export function createPresetBindings(
  catalog: PresetCatalog,
  sessions: SessionsPort,
  canUseModel: (choice: ModelChoice) => boolean,
) {
  const { listAll, slugOf, defaultOf, bindingTo } = catalog;

  /**
   * To the named preset if the workspace can use it, else to its default; undefined when it can use none. A default that
   * is missing is waited for, and brings its mode when it is back.
   */
  function forNewSession(slug: string | undefined, presetId?: string): PresetBinding | undefined {
    const usable = listAll(slug).filter(isUsable);
    const named = usable.find(({ id }) => id === presetId);
    const presetReference = named ? undefined : catalog.missingDefaultOf(slug);
    if (presetReference) return { presetId: presetReference.presetId, presetReference };
    const preset = named ?? defaultOf(slug) ?? usable[0];
    return preset && bindingTo(presetReferenceTo(preset), slug);
  }

  /** Only for a session in which nothing was said: what was, goes to another provider by nobody's choice but the person's. */
  function modelForNewSession(slug: string | undefined, reference: PresetReference): ModelChoice | undefined {
    if (isSamePreset(reference, catalog.missingDefaultOf(slug))) return undefined;
    const { channelId, modelId } = catalog.resolve(reference, slug);
    if (!channelId || !modelId) return undefined;
    // Nobody has chosen another one for it: the session says what it lacks, and the person chooses.
    const isMissing = catalog.channels.addressOf(channelId) === undefined;
    return isMissing || canUseModel({ channelId, modelId }) ? { channelId, modelId } : undefined;
  }

  /**
   * The session takes the preset's mode with it, unless the person has chosen one that is at least as strict, or has yet
   * to approve a plan.
   */
  function rebind(
    sessionId: string,
    chosen: (slug: string | undefined) => PresetReference,
    options?: UpdateOptions,
  ): StoredAgentSession {
    const session = sessions.getSession(sessionId);
    if (!session) throw new PresetResolutionError("PRESET_NOT_FOUND", `会话不存在: ${sessionId}`);
    const slug = slugOf(session);
    const { presetId, presetReference, ...bound } = bindingTo(chosen(slug), slug);
    const named = catalog.resolve(presetReference, slug).permissionMode;
    const mode = { ...bound, permissionMode: named || DEFAULT_PERMISSION_MODE };
    const own = ["user", "agent"].includes(session.permissionModeSource ?? "") && session.permissionMode;
    const keepsOwn = own && stricterPermissionMode(own, mode.permissionMode) === own;
    const model = session.draft && modelForNewSession(slug, presetReference);
    const patch = { presetId, presetReference, ...(!keepsOwn && mode), ...model };
    return sessions.updateSession(sessionId, patch, options);
  }

  function choose(sessionId: string, presetId: string, options?: UpdateOptions): StoredAgentSession {
    const named = (slug: string | undefined) => {
      const preset = listAll(slug).find(({ id }) => id === presetId);
      if (preset) return presetReferenceTo(preset);
      throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", `无法将旧预设 ID 转换为稳定引用: ${presetId}`);
    };
    return rebind(sessionId, named, options);
  }

  /** Undefined when it cannot be used. */
  function modeOf(
    preset: AgentPreset,
    slug: string | undefined,
    given: PresetReference,
    before?: PermissionMode,
  ): PermissionMode | undefined {
    const { presetVersion: _, ...reference } = given;
    try {
      return catalog.effectOf(preset, slug, reference).permissionMode || modeWithoutOne(before);
    } catch (error) {
      if (error instanceof PresetResolutionError) return undefined;
      throw error;
    }
  }

  return {
    forNewSession,
    modelForNewSession,
    rebind,
    choose,

    /** Sessions that have their mode from the preset, or from one that is built on it, go on with its new one. */
    letModesFollow(former: AgentPreset, changed: AgentPreset, changedIn: string | undefined): void {
      const choiceIn = (preset: AgentPreset) =>
        JSON.stringify([preset.permissionMode, preset.basePresetId, preset.basePresetReference]);
      if (choiceIn(former) === choiceIn(changed)) return;
      const modes = new Map<string, (PermissionMode | undefined)[]>();
      function modesUnder(reference: PresetReference, slug: string | undefined): (PermissionMode | undefined)[] {
        const key = `${slug} ${presetIdentity(reference)}`;
        const known = modes.get(key);
        if (known) return known;
        const before = modeOf(former, slug, reference);
        const both = [before, modeOf(changed, slug, reference, before)];
        modes.set(key, both);
        return both;
      }
      for (const session of sessions.listSessions(true)) {
        const { id, presetReference, permissionModeSource } = session;
        const slug = slugOf(session);
        if (permissionModeSource !== "preset" || !presetReference || (changedIn && slug !== changedIn)) continue;
        const [before, permissionMode] = modesUnder(presetReference, slug);
        // Without a mode before, its base was broken, and no session could work under it.
        if (!permissionMode || permissionMode === before || (before && before !== session.permissionMode)) continue;
        sessions.updateSession(id, { permissionMode }, { inPassing: true });
      }
    },

    /** A session in which nothing was sent has the default, old or new, unless its preset was chosen for it. */
    letDraftsFollow(formerDefault?: { slug: string; preset: AgentPreset | undefined }): void {
      for (const draft of sessions.listSessions().filter((session) => session.draft)) {
        const slug = slugOf(draft);
        const isOn = (preset: AgentPreset) => isSamePreset(presetReferenceTo(preset, slug), draft.presetReference);
        const hadDefault = formerDefault?.slug === slug && formerDefault?.preset && isOn(formerDefault.preset);
        const named = listAll(slug).filter(isOn);
        const isAway = named.length === 0 && catalog.isElsewhere(slug, draft.presetReference?.presetScope);
        if (!hadDefault && (isAway || named.some(isUsable))) continue;
        const next = forNewSession(slug)?.presetReference;
        if (next && !isSamePreset(next, draft.presetReference)) rebind(draft.id, () => next);
      }
    },
  };
}

/** A preset from which its mode was taken does not end the questions that are asked in the sessions that have it. */
function modeWithoutOne(before: PermissionMode | undefined): PermissionMode {
  return !before || before === DEFAULT_PERMISSION_MODE ? DEFAULT_PERMISSION_MODE : "auto";
}

/** The reference will be stored, so nothing else that a page put into it comes along. */
export function checkedReference(given: PresetReference, slug: string | undefined): PresetReference {
  const { presetId, presetScope, workspaceSlug, presetVersion } = validatePresetReference(given, slug);
  return { presetId, presetScope, ...(workspaceSlug && { workspaceSlug }), ...(presetVersion && { presetVersion }) };
}
