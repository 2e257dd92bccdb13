/*
 * Loads the presets of a session's workspace and finds the one that the session refers to. The
 * hook turns the workspace id into a slug, lists presets for it and loads again when the preset
 * catalog changes.
 */
import { BUILTIN_PRESET_STANDARD, presetIdentity, presetReferenceTo, type AgentPreset } from "@riziro/shared/presets";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { useCallback, useEffect } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { agentWorkspacesAtom } from "../../../state/agents";
import { onCatalogChanged } from "../../../state/catalog-changes";

/**
 * An unset enabledInWorkspace counts as enabled; just an explicit false hides the preset.
 */
const isVisible = (preset: AgentPreset) =>
  preset.enabledInWorkspace !== false && preset.migrationStatus !== "invalid-base";

/** None where the session names another version, another workspace's preset, or an id that several have. */
export function findCurrentPreset(
  presets: readonly AgentPreset[],
  { presetReference: wanted, presetId }: Pick<AgentSessionRecord, "presetReference" | "presetId">,
  slug: string | undefined,
): AgentPreset | undefined {
  const [found, ...others] = presets.filter((preset) => {
    if (!wanted) return preset.id === (presetId ?? BUILTIN_PRESET_STANDARD);
    const reference = presetReferenceTo(preset, slug);
    // A version matters only if the session names one and the scope isn't "builtin-meta". Wanting
    // version 2 when the preset is at 3 therefore finds nothing in other scopes, but still matches
    // there.
    const isPinned = wanted.presetVersion !== undefined && wanted.presetScope !== "builtin-meta";
    return (
      presetIdentity(reference) === presetIdentity(wanted) && (!isPinned || wanted.presetVersion === preset.version)
    );
  });
  if (!found || others.length > 0 || !isVisible(found)) return undefined;
  // A reference without a workspace slug counts as belonging here, and without a known slug there
  // is nothing to compare.
  return !slug || (presetReferenceTo(found, slug).workspaceSlug ?? slug) === slug ? found : undefined;
}

export type SessionPresets = ReturnType<typeof useSessionPresets>;

/** The presets that a session can choose from, and the one that it has. */
export function useSessionPresets(session: AgentSessionRecord) {
  const slug = useAtomValue(agentWorkspacesAtom).find(({ id }) => id === session.workspaceId)?.slug;
  const { value, failure, reload } = useHostData(
    "工作区预设",
    useCallback(() => desktopAPI.composer.agent.listPresets(slug ?? ""), [slug]),
  );
  useEffect(() => onCatalogChanged("presets", reload), [reload]);
  // The search gets the unfiltered list, so a hidden preset with the same identity still makes the
  // match ambiguous. `visible` stays undefined until a list arrives, which callers tell apart from
  // an empty one.
  return {
    slug,
    visible: value?.filter(isVisible),
    current: value ? findCurrentPreset(value, session, slug) : undefined,
    hasFailed: failure !== null,
    reload,
  };
}
