import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import type { RunLimits } from "@riziro/agent-core/run-limits";
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { ChannelPorts, ModelChannel } from "@riziro/model-client";
import type { ConfigLayout } from "@riziro/storage/root";
import type { SDKMessage, SDKTokenUsage } from "@riziro/shared/agent-messages";
import type { Channel, ChannelModel, ReasoningCapability } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Presets, Prompts, ToolServer } from "../agent-setup";
import type { Approvals } from "../approvals";
import type { Channels } from "../../models/channels";
import type { ContextUsage } from "../context-usage";
import type { LocalEnvironment } from "../../workplace/environment";
import type { Files } from "../../workplace/files";
import type { SessionProcesses } from "../processes";
import type { SessionLocks } from "../../workplace/session-locks";
import type { Sessions } from "../../workplace/sessions";
import type { TurnCompanion } from "./companions";
import type { RunRequest } from "./request/run-request";
import type { TaskContext } from "./request/task-context";
import type { Asker, SessionOwner } from "./turn";

export type RunChannel = Omit<ModelChannel, "models"> &
  Pick<Channel, "agentBaseUrl" | "agentRuntimes"> & { models: readonly Omit<ChannelModel, "name">[] };

export interface ModelChoice {
  channelId: string;
  modelId: string;
}
export type RouteModel = (sessionId: string, chosen: ModelChoice, runtime: AgentRuntime) => ModelChoice;

type OfChannels = Pick<Channels, "subscriptionCredentials" | "askModel" | "proxyInForce" | "proxyAddress">;

export interface RunChannels extends ChannelPorts, OfChannels {
  findChannel(id: string): RunChannel | undefined;
  http(): HttpClient;
}

export interface RunWindows extends Pick<PageMessages, "sendToAll" | "sendToOthers"> {
  /** Whether it is open and works with these sessions. */
  has(window: DesktopWindow): boolean;
  primary(): DesktopWindow | undefined;
  /** The windows that have a tab of the session. */
  showing(sessionId: string): DesktopWindow[];
}

/** Undefined where nobody knows what the model costs. */
export type FindPrice = (provider: string, modelId: string) => Promise<((usage: SDKTokenUsage) => number) | undefined>;

export interface RunsPorts {
  /** What other features have added, in this order. */
  companions: readonly TurnCompanion[];
  toolServers: readonly ToolServer[];
  routeModel: RouteModel;

  layout: Pick<ConfigLayout, "agentRunsPath" | "diagnosticsDir" | "growingRepliesDir">;
  sessions: Pick<
    Sessions,
    | "getSession"
    | "isBeingDeleted"
    | "getWorkspace"
    | "updateSession"
    | "permissionCapOf"
    | "prepareFolders"
    | "enqueueMessages"
    | "foldersOf"
    | "readMessages"
    | "refusalFor"
    | "followSaving"
    | "showWork"
    | "news"
  >;
  locks: SessionLocks<SessionOwner>;
  attachedTo: Files["attachedTo"];
  presets: Pick<Presets, "policyOf">;
  prompts: Prompts;
  approvals: Approvals;
  channels: RunChannels;
  windows: RunWindows;
  contextUsage: Pick<ContextUsage, "observe" | "windowOf">;

  adapters: Record<AgentRuntime, AgentRuntimeAdapter>;
  /** Compares a session's log with what its runtime has noted. */
  conversations: {
    /** The runtime's own record may lack what the log has, and hold what this model refuses. */
    completeMemory(sessionId: string, modelId: string): Promise<void>;
    missedMessages(sessionId: string): Promise<SDKMessage[]>;
  };
  executionEnv: LocalEnvironment["executionEnv"];
  processes: Pick<SessionProcesses, "openTurn">;
  reasoningCapability(provider: string, modelId: string, baseUrl?: string): Promise<ReasoningCapability | null>;
  /** For sessions and presets that name none. */
  defaultEffort(): string | undefined;
  limits(): RunLimits;
  findPrice: FindPrice;

  /**
   * Whether a Core has the session: one on this machine that has the data, or another machine's whose session it is.
   */
  isOnCore(sessionId: string): boolean;
  /** The Core that executes the session's turns. */
  coreOf(sessionId: string): {
    /** Resolves when the turn has ended. */
    runTurn(request: RunRequest, context: TaskContext, asker: Asker): Promise<void>;
    stop(sessionId: string): Promise<unknown>;
    waitsForPerson(sessionId: string): boolean;
  };
}
