import type { PermissionMode } from "./agent-session";

export type PresetScope = "builtin-meta" | "user-global" | "workspace";

/** Names a preset so that it stays the same one whatever other presets are called. */
export interface PresetReference {
  presetId: string;
  presetScope: PresetScope;
  /** For presets of a workspace, and only for those. */
  workspaceSlug?: string;
  presetVersion?: string;
}

/** A way of working for an agent: instructions, tools, model and rights. */
export interface AgentPreset {
  id: string;
  name: string;
  description: string;
  isBuiltin?: boolean;
  scope?: PresetScope;
  workspaceSlug?: string;
  version?: string;
  promptSections?: string[];
  suppressPromptSections?: string[];
  disabledToolGroups?: string[];
  disabledTools?: string[];
  channelId?: string;
  modelId?: string;
  effort?: string;
  permissionMode?: PermissionMode;
  /** Absent means every Skill, an empty list none. */
  skillSlugs?: string[];
  /** Absent means every server, an empty list none. */
  mcpServerNames?: string[];
  allowSubagents?: boolean;
  basePresetId?: string;
  basePresetReference?: PresetReference;
  migrationStatus?: string;
  migrationReason?: string;
  createdAt?: number;
  updatedAt?: number;
  /** Only in the list of one workspace. */
  enabledInWorkspace?: boolean;
}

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
