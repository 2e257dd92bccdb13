/** What a preset becomes when somebody changes it, or makes a new one of it. Nothing is stored here. */
import { randomUUID } from "node:crypto";
import { withoutAbsent } from "@riziro/shared";
import type { PresetCreateInput, PresetUpdate } from "@riziro/shared/messages";
import {
  changePreset,
  PresetResolutionError,
  toPresetDraft,
  type AgentPreset,
  type PresetDraft,
} from "@riziro/shared/presets";
import { checkedReference } from "./bindings";
import type { PresetCatalog } from "./catalog";

type PresetPlace = { scope: "user-global" } | { scope: "workspace"; workspaceSlug: string };

export function createPresetDrafts({ effectOf, channels }: Pick<PresetCatalog, "effectOf" | "channels">) {
  /**
   * Adds the channel's address, by which others who get the preset with the project find their own way to the same
   * model.
   */
  function addressed({ channelAddress: known, ...preset }: AgentPreset, former: AgentPreset): AgentPreset {
    const { channelId, scope } = preset;
    if (!channelId || scope !== "workspace") return preset;
    const channelAddress = channels.addressOf(channelId) ?? (channelId === former.channelId ? known : undefined);
    return { ...preset, ...(channelAddress && { channelAddress }) };
  }

  /** With what it had from its bases, and without them. */
  function detached(preset: AgentPreset, slug: string | undefined): AgentPreset {
    const withoutBase = ({
      basePresetId: _id,
      basePresetReference: _reference,
      migrationStatus: _status,
      migrationReason: _reason,
      ...own
    }: AgentPreset): AgentPreset => own;
    try {
      return withoutBase(effectOf(preset, slug));
    } catch (error) {
      if (error instanceof PresetResolutionError) return withoutBase(preset);
      throw error;
    }
  }

  function changed(preset: AgentPreset, given: PresetUpdate, slug: string | undefined): AgentPreset {
    const { basePresetId: baseId, basePresetReference } = given;
    const next = { ...addressed(changePreset(preset, given), preset), updatedAt: Date.now() };
    if (baseId === undefined && !basePresetReference) return next;
    const { migrationStatus: _status, migrationReason: _reason, ...sound } = next;
    if (!baseId && !basePresetReference) {
      const { basePresetId, basePresetReference, migrationStatus, migrationReason } = preset;
      return detached({ ...sound, basePresetId, basePresetReference, migrationStatus, migrationReason }, slug);
    }
    const base = basePresetReference && checkedReference(basePresetReference, slug);
    if (base?.presetScope === "workspace" && !slug) {
      throw new PresetResolutionError("PRESET_INVALID_BASE", "全局预设不能继承某个工作区的预设");
    }
    const isBuiltin = base?.presetScope === "builtin-meta";
    const derived = withoutAbsent({
      ...sound,
      basePresetId: isBuiltin ? base?.presetId : base ? undefined : sound.basePresetId,
      basePresetReference: isBuiltin ? undefined : base,
    });
    effectOf(derived, slug); // a base that leads nowhere, or back to the preset, is refused now and not in a turn
    return derived;
  }

  return {
    changed,

    made(input: PresetCreateInput, place: PresetPlace): AgentPreset {
      const now = Date.now();
      const ofWorkspace = place.scope === "workspace" ? { version: "1.0.0" } : {};
      const empty = { id: randomUUID(), name: "", description: "", isBuiltin: false, ...place, ...ofWorkspace };
      const slug = place.scope === "workspace" ? place.workspaceSlug : undefined;
      return changed({ ...empty, createdAt: now, updatedAt: now }, input, slug);
    },

    /** For another place, where only the built-in bases are the same. */
    portable(preset: AgentPreset, slug: string | undefined): PresetDraft {
      return toPresetDraft(preset.basePresetReference ? detached(preset, slug) : preset);
    },
  };
}

export const nameOfCopy = (name: string | undefined, source: AgentPreset) => name?.trim() || `${source.name} 副本`;
