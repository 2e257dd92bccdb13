import type { AgentPrompts, AgentQueryRequest, AgentTool, RuntimeGuidance } from "@riziro/agent-core/contract";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentSessionRecord, RunInitiator } from "@riziro/shared/messages";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import type { AgentRuntime, AgentSessionRuntimeState } from "@riziro/shared/sessions";
import type { OfferedSkills } from "../skills/offered";
import type { ToolServer } from "../tool-servers";
import type { ProjectInstructionActivator } from "./instruction-activator";

export interface PromptPorts {
  guidanceOf(runtime: AgentRuntime): RuntimeGuidance;
  findSession(sessionId: string): AgentSessionRecord | undefined;
  /** The last messages of the session's log, oldest first. */
  recentMessages(sessionId: string, count: number): Promise<SDKMessage[]>;
  /** What the session's log has and its runtime's own record lacks, the message of the turn that begins too. */
  missedMessages(sessionId: string): Promise<SDKMessage[]>;
  /** The folder of the sessions' logs. */
  logPathOf(sessionId: string): string;
  /** What the memory of the user has to say about itself. */
  indexOfGlobalMemory?(): Promise<string>;
  skills?: Pick<OfferedSkills, "forTurn">;
}

export interface TurnToPrompt {
  session: AgentSessionRecord & Pick<AgentSessionRuntimeState, "pendingRewindNotice" | "lastCwd">;
  workspace?: { name: string; slug: string; storage: WorkspaceStorage } | undefined;
  runtime: AgentRuntime;
  /** The one that answers, which need not be the session's. */
  modelId: string;
  policy: AgentPresetPolicy;
  initiator: RunInitiator;
  cwd: string;
  /** Where the files lie that the person has sent to the session. */
  storageDir: string;
  planDirectory: string;
  /** The person has chosen plan mode, or the agent has, and no plan is approved yet. */
  /** Now: the mode can change while the turn runs. */
  isPlanning(): boolean;
  /** The session's and the request's, together. */
  additionalDirectories: readonly string[];
  attachedFiles: readonly string[];
  shellPath?: string | undefined;
  /** A cheaper model of the channel that does well as a sub-agent. */
  subagentModel?: string | undefined;
  /** As the person has written it; empty when nobody has. */
  userMessage: string;
  /** What was sent, and the uuid under which it is stored: it is left out of the history. */
  message: string;
  messageUuid: string;
  toolServers?: readonly ToolServer[];
  /** What the person has before them. It goes along with each message. */
  describeSurroundings?(): string;
  /** What has happened without the agent's knowing. It is given out once. */
  takeNews?(): string;
  mentionedSkills?: readonly string[] | undefined;
  mentionedMcpServers?: readonly string[] | undefined;
  mentionedSessionIds?: readonly string[] | undefined;
}

/** What a message names beside its words. */
type Mentions = Pick<TurnToPrompt, "mentionedSkills" | "mentionedMcpServers" | "mentionedSessionIds">;

export interface Attempt {
  /**
   * "kept": the runtime resumes its own session. "none": it has none, so what was said before is replayed. "lost": it
   * had one that is gone; the history is replayed, and the agent is told where to read all of it.
   */
  memory: "kept" | "none" | "lost";
  /** The attempt before this one thought, and said nothing. */
  followsEmptyOutput?: boolean;
}

export interface TurnPrompts {
  /** These three go into the query as they are. */
  tools: readonly AgentTool[];
  skills?: AgentQueryRequest["skills"];
  promptsFor(toolNames: readonly string[]): AgentPrompts;
  instructions: ProjectInstructionActivator;
  /** For the person: a Skill that they have named, and the agent does not get. */
  notice?: string | undefined;
  /** The query's `prompt`. "/compact" stays alone. */
  promptOf(attempt: Attempt): Promise<string>;
  /** The text of a message for the running turn. Throws, in words for the person, when this turn cannot take it. */
  joiningPromptOf(message: string, mentions?: Mentions): Promise<{ text: string; notice?: string | undefined }>;
}

export interface Prompts {
  /** Once per turn. */
  forTurn(turn: TurnToPrompt): Promise<TurnPrompts>;
}
