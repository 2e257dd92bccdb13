/*
 * Settles which preset a new child session gets. A reference that was given is checked against the
 * parent's workspace; without one, the candidates are listed, and the choice is made only if
 * exactly one is left. The list joins built-in, global and workspace presets, then drops those
 * whose reference does not resolve.
 */
import { withoutAbsent } from "../fields";
import { BUILTIN_AGENT_PRESETS } from "./builtin-presets";
import type { AgentPreset, PresetReference } from "./preset";
import { validatePresetReference } from "./reference";
import { PresetResolutionError } from "./resolution-error";
import { resolvePresetReference, type PresetStoreView } from "./resolve";

/** The preset of a new child session: the one that was asked for, or the only one that there is. */
export function resolveDelegationPresetReference(
  reference: PresetReference | undefined,
  parentWorkspaceSlug: string | undefined,
  store: PresetStoreView,
): PresetReference {
  if (reference) return checkChosen(reference, parentWorkspaceSlug, store);

  const candidates = delegationPresets(parentWorkspaceSlug, store);
  // Two names are enough to tell none, one and several apart.
  const [only, second] = candidates;
  if (!only) throw new Error("当前工作区没有可用于派工的预设");
  if (second) {
    // The message carries names and complete references, so that the caller can repeat the call
    // with one of them.
    const choices = JSON.stringify(candidates);
    throw new Error(`新建子会话必须按职责显式选择 presetReference（包括选用父预设）。可选预设：${choices}`);
  }
  return only.presetReference;
}

function checkChosen(reference: PresetReference, parentSlug: string | undefined, store: PresetStoreView) {
  const isOfWorkspace = reference.presetScope === "workspace";
  // A workspace preset is valid only for children of that same workspace. The check also makes
  // `parentSlug!` below sound.
  if (isOfWorkspace && (!parentSlug || reference.workspaceSlug !== parentSlug)) {
    throw new Error("目标工作区预设必须提供父工作区的 workspaceSlug");
  }
  const checked = validatePresetReference(reference, parentSlug);
  if (isOfWorkspace && store.readWorkspace(parentSlug!).disabledWorkspacePresetIds.includes(checked.presetId)) {
    throw new Error(`目标预设已在当前工作区禁用: ${checked.presetId}`);
  }
  return checked;
}

/** Those that a child session can get. */
export function delegationPresets(parentSlug: string | undefined, store: PresetStoreView) {
  const global = store.readGlobal();
  const workspace = parentSlug ? store.readWorkspace(parentSlug) : undefined;
  // Resolving happens once per candidate. This view answers from the two reads above, so all
  // candidates are judged by the same state; only another workspace's slug reaches the store
  // again.
  const once: PresetStoreView = {
    readGlobal: () => global,
    readWorkspace: (slug) => (workspace && slug === parentSlug ? workspace : store.readWorkspace(slug)),
  };
  const ofWorkspace = workspace?.presets.filter(({ id }) => !workspace.disabledWorkspacePresetIds.includes(id)) ?? [];
  return [
    ...BUILTIN_AGENT_PRESETS.map((preset) => candidate(preset, { presetScope: "builtin-meta" })),
    ...global.presets.map((preset) => candidate(preset, { presetScope: "user-global" })),
    ...ofWorkspace.map((preset) => candidate(preset, { presetScope: "workspace", workspaceSlug: parentSlug })),
  ].filter(({ presetReference }) => {
    try {
      resolvePresetReference(presetReference, parentSlug, once);
      return true;
    } catch (error) {
      // Only a failed resolution removes a candidate. Other errors go on to the caller, or a
      // broken store would look like a workspace without presets.
      if (error instanceof PresetResolutionError) return false;
      throw error;
    }
  });
}

function candidate({ id, name, version }: AgentPreset, place: Omit<PresetReference, "presetId">) {
  // An empty version becomes undefined, so that no reference pins an empty string.
  const presetReference: PresetReference = withoutAbsent({
    presetId: id,
    ...place,
    presetVersion: version || undefined,
  });
  return { name, presetReference };
}
