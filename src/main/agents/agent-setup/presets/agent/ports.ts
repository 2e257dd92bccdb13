import type { PresetAuditEvent, PresetCreateInput } from "@riziro/shared/messages";
import type { AgentPreset, PresetChanges, PresetReference, PresetScope } from "@riziro/shared/presets";

/** Presets as the rest of the host keeps them. */
export interface AgentPresetPorts {
  listPresets(workspaceSlug: string | undefined): AgentPreset[];
  /** With what it has from its bases. Throws when the workspace cannot use it. */
  getPreset(reference: PresetReference, workspaceSlug: string): AgentPreset;
  /** As it would be after the update. Throws when that is no sound preset. */
  previewOf(preset: AgentPreset, update: PresetChanges, workspaceSlug: string): AgentPreset;
  /** What it comes to, also when it is not stored. */
  effectOf(preset: AgentPreset, workspaceSlug: string): AgentPreset;
  getDefault(workspaceSlug: string | undefined): PresetReference | undefined;
  createPreset(workspaceSlug: string, input: PresetCreateInput): Promise<AgentPreset>;
  copyPreset(workspaceSlug: string, source: PresetReference, name?: string): Promise<AgentPreset>;
  updatePreset(workspaceSlug: string, presetId: string, update: PresetChanges): Promise<AgentPreset>;
  restorePreset(workspaceSlug: string, preset: AgentPreset): Promise<unknown>;
  setDefault(workspaceSlug: string, reference: PresetReference | undefined): Promise<unknown>;
  /** Throws when the session is gone. */
  getSessionReference(sessionId: string): PresetReference | undefined;
  rebindSession(sessionId: string, reference: PresetReference): unknown;
  /** False when it is not stored. */
  appendAudit(event: PresetAuditEvent): boolean;
}

export interface PresetTarget {
  id: string;
  scope: PresetScope;
}
