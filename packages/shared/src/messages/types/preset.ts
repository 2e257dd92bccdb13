import type { AgentPreset, PresetChanges, PresetDraft, PresetReference } from "../../presets";

export type { AgentPreset, PresetReference } from "../../presets";

/** A base that is no built-in preset has to be named with its scope. */
type BaseChoice = { basePresetReference?: PresetReference };
export type PresetCreateInput = Partial<PresetDraft> & BaseChoice & { name: string };
/** A base of null detaches the preset from its base: what it had from there becomes its own. */
export type PresetUpdate = PresetChanges & BaseChoice;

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

/** What an agent did with presets, or asked for: a line of the audit log. */
export interface PresetAuditEvent {
  version: 1;
  eventId: string;
  timestamp: number;
  type: "preset_change_requested" | "preset_changed";
  operation: "update" | "default" | "switch";
  sessionId: string;
  workspaceSlug: string;
  /** None where the workspace had no default. */
  from?: PresetReference | undefined;
  to: PresetReference;
  /** What they were called then. */
  fromName?: string | undefined;
  toName?: string | undefined;
  elevatesCapabilities: boolean;
  /** What the agent may do afterwards and could not before, in words. */
  gains: readonly string[];
  authorization: "explicit_user_intent" | "explicit_user_confirmation";
  proposalId?: string;
}
