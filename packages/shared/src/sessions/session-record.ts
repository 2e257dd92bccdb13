import type { PermissionMode } from "../permissions";
import type { PresetReference } from "../presets";
import type { AgentRuntime } from "./agent-runtime";

/** One agent session, as lists and views show it. Times are milliseconds since the epoch, here and everywhere. */
export interface AgentSessionRecord {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  /** Raised by every change; absent means 0. */
  revision?: number;
  workspaceId?: string | null;
  pinned?: boolean;
  archived?: boolean;
  /** The workspace's one session that has not sent anything yet. */
  draft?: boolean;

  channelId?: string | null;
  modelId?: string | null;
  agentRuntime?: AgentRuntime;
  /** True once the session's turns can no longer change their engine. */
  agentRuntimeLocked?: boolean;
  permissionMode?: PermissionMode;
  permissionModeSource?: string;
  presetId?: string | null;
  presetReference?: PresetReference | null;
  openAIThinkingLevel?: string | null;
  codexFastMode?: boolean;
  agentEffort?: string | null;
  attachedDirectories?: string[];
  attachedFiles?: string[];

  parentSessionId?: string | null;
  rootSessionId?: string | null;
  sourceDelegationId?: string | null;
  delegationRole?: string | null;
  delegationStatus?: string | null;
  delegationRelation?: string | null;
  delegationPlacement?: string | null;
  delegationDepth?: number | null;
  explorationParentSessionId?: string | null;
  explorationSourceMessageId?: string | null;
  explorationSourceLabel?: string | null;
  sourceAutomationId?: string | null;
  /** The user took over a session that an automation had created. */
  automationGraduated?: boolean;
  sourceSessionId?: string | null;
  sourceRunId?: string | null;

  /** The last run ended and nobody has looked at its result. */
  completedButUnconfirmed?: boolean;
  stoppedByUser?: boolean;
  lastInterruptReason?: string | null;
  lastInterruptLabel?: string | null;
  lastInterruptAt?: number | null;
}

/** What the engines need to go on with a session. Pages never see it. */
export interface AgentSessionRuntimeState {
  /** The id that the Claude engine gave the session. */
  sdkSessionId?: string;
  piSessionFile?: string;
  /** The pi engine's entries for the session's messages. */
  piEntryBindings?: Record<string, unknown>;
  piFileCheckpoints?: Record<string, unknown>;
  forkSourceSdkSessionId?: string;
  forkSourceDir?: string;
  /** Where to go on after a rewind. */
  resumeAtMessageUuid?: string;
}
