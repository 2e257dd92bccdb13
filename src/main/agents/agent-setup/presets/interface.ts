import type { PermissionMode } from "@riziro/shared/permissions";
import type { AgentPreset, AgentPresetPolicy, PresetPolicyOptions, PresetReference } from "@riziro/shared/presets";
import type { AgentSessionRecord } from "@riziro/shared/sessions";

/** As much of a session as decides under which preset it runs. */
export type PresetHolder = Pick<
  AgentSessionRecord,
  "workspaceId" | "presetId" | "presetReference" | "permissionMode" | "permissionModeSource"
>;

interface PolicyOptions extends Omit<PresetPolicyOptions, "userPermissionMode" | "permissionMode"> {
  /** Imposed on this run. It can only make it stricter. */
  permissionModeOverride?: PermissionMode | undefined;
}

/** What a session takes over from the preset that it is bound to. */
export interface PresetBinding {
  presetId: string;
  presetReference: PresetReference;
  /** Absent while the preset is missing. */
  permissionMode?: PermissionMode;
  permissionModeSource?: "preset";
}

export interface Presets {
  /** To the named preset if the workspace can use it, else to its default; undefined when it can use none. */
  bindingForNewSession(workspaceSlug: string | undefined, presetId?: string): PresetBinding | undefined;
  /** The model that a preset wants for it, if that can be used here. */
  modelForNewSession(
    workspaceSlug: string | undefined,
    reference: PresetReference,
  ): { channelId: string; modelId: string } | undefined;
  /**
   * What a run of the session may do: its own preset or else the default of its workspace, with the session's mode.
   * Throws "AGENT_PRESET_REQUIRED: …" when the workspace has no preset that can be used.
   */
  policyOf(session: PresetHolder, options?: PolicyOptions): AgentPresetPolicy;
  /** For a session that an agent hands work to: the one that was asked for, or the only one that there is. */
  forChild(
    reference: PresetReference | undefined,
    workspaceSlug: string,
  ): { presetReference: PresetReference; preset: Readonly<AgentPreset> };
  /** What can be asked for there. */
  choicesForChild(workspaceSlug: string | undefined): { name: string; presetReference: PresetReference }[];
  /** Of a preset that an earlier version has only called by its id in the workspace: the one that it has there now. */
  presentIdOf(workspaceSlug: string, presetId: string): string;
  /** The preset that a run of the session would use. */
  referenceOf(session: PresetHolder): PresetReference | undefined;
  /**
   * With what a session is bound to its preset in another workspace, which gets a copy where it lacks that. Undefined
   * for one that has none of its own.
   */
  takeAlong(
    session: PresetHolder,
    workspaceSlug: string,
  ): Promise<Pick<PresetBinding, "presetId" | "presetReference"> | undefined>;
}
