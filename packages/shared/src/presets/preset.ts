import type { PermissionMode } from "../permissions";
import type { EffortLevel } from "../reasoning";

export const PRESET_SCOPES = ["builtin-meta", "user-global", "workspace"] as const;
export type PresetScope = (typeof PRESET_SCOPES)[number];

/** Names a preset so that it stays the same one whatever other presets are called. */
export interface PresetReference {
  presetId: string;
  presetScope: PresetScope;
  /** For presets of a workspace, and only for those. */
  workspaceSlug?: string;
  /** Pins the content; the reference fails once the preset has another version. */
  presetVersion?: string;
}

/** The built-in sections of the system prompt that a preset may leave out. */
export const SUPPRESSIBLE_PROMPT_SECTIONS = ["subagents", "memory", "task-graph", "automation"] as const;
export type PromptSectionId = (typeof SUPPRESSIBLE_PROMPT_SECTIONS)[number];

/** A way of working for an agent: instructions, tools, model and rights. */
export interface AgentPreset {
  id: string;
  name: string;
  description: string;
  isBuiltin?: boolean;
  scope?: PresetScope;
  workspaceSlug?: string;
  version?: string;
  /** Added to the system prompt. */
  promptSections?: readonly string[];
  suppressPromptSections?: readonly string[];
  disabledToolGroups?: readonly string[];
  disabledTools?: readonly string[];
  channelId?: string;
  /**
   * The address of the channel's service, for who knows the channel by another id. Only presets of a workspace have it.
   */
  channelAddress?: string;
  modelId?: string;
  effort?: EffortLevel;
  permissionMode?: PermissionMode;
  /** Absent means every Skill, an empty list none. */
  skillSlugs?: readonly string[];
  /** Absent means every server, an empty list none. */
  mcpServerNames?: readonly string[];
  allowSubagents?: boolean;
  /** A built-in preset that this one derives from. */
  basePresetId?: string;
  /** A base in any scope; it wins over `basePresetId`. */
  basePresetReference?: PresetReference;
  /** "invalid-base": the base could not be kept, and the preset cannot be used until it has another. */
  migrationStatus?: string;
  migrationReason?: string;
  createdAt?: number;
  updatedAt?: number;
  /** Only in the list of one workspace. */
  enabledInWorkspace?: boolean;
}
