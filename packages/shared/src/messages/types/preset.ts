import type { AgentPreset, PresetReference } from "../../presets";

export type { AgentPreset, PresetReference, PresetScope } from "../../presets";

type PresetFields = Omit<
  AgentPreset,
  "id" | "isBuiltin" | "scope" | "workspaceSlug" | "version" | "createdAt" | "updatedAt" | "enabledInWorkspace"
>;
export type PresetCreateInput = Partial<PresetFields> & { name: string };
/** A base of null detaches the preset from its base. */
export type PresetUpdate = Partial<Omit<PresetFields, "basePresetId">> & { basePresetId?: string | null };

/** Where a preset is in use, and so whether it can go. */
export interface PresetReferenceReport {
  preset: PresetReference;
  blockers: PresetReferenceBlocker[];
  workspaceScopes: { workspaceSlug: string; workspaceName: string }[];
  totalCount: number;
  canDelete: boolean;
}

export interface PresetReferenceBlocker {
  workspaceSlug: string;
  workspaceName: string;
  status: "active" | "inactive";
  reason: "workspace-default" | "session" | "automation";
  objectIds: string[];
  objectCount: number;
  actions: ("rebind" | "disable" | "inspect")[];
}

export interface PresetScopeRebindResult {
  workspaceSlug: string;
  source: PresetReference;
  replacement?: PresetReference;
  reboundDefaults: number;
  reboundSessions: number;
  reboundAutomations: number;
  scopeDisabled: true;
}

export interface WorkspacePresetGroup {
  workspaceSlug: string;
  workspaceName: string;
  presets: { id: string; name: string; description: string }[];
}

export interface PresetImportResult {
  imported: AgentPreset[];
  renamedNames: string[];
}
