import type { HttpClient } from "@riziro/desktop/network";
import type { PermissionMode } from "@riziro/shared/permissions";
import type { ChannelApiProtocol } from "@riziro/shared/protocols";
import type { SDKTokenUsage } from "@riziro/shared/agent-messages";
import type { RetryStatus } from "@riziro/shared/messages";
import type { ProcessScope } from "../processes";
import type { FailedEnd } from "../run-limits";
import type { HostCommands } from "./background";
import type { CanUseTool } from "./permission";
import type { AgentTool } from "./tool";

/** How a runtime reaches the model of a channel. */
export interface RunCredentials {
  provider: string;
  baseUrl: string;
  apiKey: string;
  /** A subscription's key is a token that runs out: this one is asked for before each request. */
  currentKey?(): Promise<string>;
  /** A ChatGPT subscription answers sooner, and uses up more of its quota. */
  isFastMode?: boolean | undefined;
  apiProtocol?: ChannelApiProtocol | undefined;
  forceBearerAuth?: boolean;
  /** What carries the requests to the model, where somebody on the way knows its key better. */
  through?(http: HttpClient): HttpClient;
  /** The person's proxy, when one applies. Asked for each request: it may be changed or switched off meanwhile. */
  currentProxy?(url: string): Promise<string | undefined>;
}

/** Through which shell, and with which variables, an agent's commands run. It never holds a channel's key. */
export interface ExecutionEnv {
  /** Laid over the environment of each command. */
  env: Record<string, string>;
  shellKind?: "git-bash" | "wsl" | "posix";
  shellPath?: string;
  wslCommand?: string;
  wslDistro?: string;
}

export interface AgentPrompts {
  /** With `append`, the text follows the runtime's own prompt where it has one. */
  systemPrompt: string | { append: string };
  /** Guidance for this message alone. */
  taskPrompt?: string;
}

/** The person's purse. Others may draw on it too, so it can be empty before this query has used much. */
export interface RunAllowance {
  /**
   * Told of each request that the model has answered, for whatever it was: sub-agents and compactions count too. What a
   * service takes back of its first count is less than nothing. `modelId` when it is not the turn's own model.
   */
  spend(usage: SDKTokenUsage, reply: { isWhole: boolean; modelId?: string }): void;
  /** Asked before the model is asked again. Then the query ends, and this is laid over its result. */
  reachedLimit(): FailedEnd | undefined;
}

/** The last reply must be one JSON value of this shape, or the turn has failed. */
export interface OutputFormat {
  name?: string;
  description?: string;
  schema: Record<string, unknown>;
}

/** One attempt at one turn, whole: a runtime needs nothing else, and reads no settings of its own. */
export interface AgentQueryRequest {
  /** The session that the person sees. */
  sessionId: string;
  /** As the model shall read it; "/compact" alone asks for a compaction. */
  prompt: string;
  /** Of the message in the log. Under this name the runtime's record holds the prompt. */
  promptUuid?: string | undefined;
  /** Where the work stands, for a runtime that takes task prompts. It stands before the prompt. */
  focusBlock?: string;
  model: string;
  /** The person's choice for or against the long context window, where they made one. */
  context1m?: boolean | undefined;
  credentials: RunCredentials;
  /** The level that the session asks for; the runtime encodes it for the model. */
  reasoningLevel?: string | undefined;
  allowance: RunAllowance;
  outputFormat?: OutputFormat | undefined;

  cwd: string;
  additionalDirectories: readonly string[];
  executionEnv: ExecutionEnv;
  /** The turn's own. What is started in it ends with a stop, also when the runtime does not heed that. */
  processes: Pick<ProcessScope, "openScope">;
  commands: HostCommands;
  /**
   * Where the runtime keeps what it needs between sessions, and this session's own folder: long outputs, and the files of
   * a runtime that keeps its memory with the session. Their names end with `_<runtimeSessionId>.jsonl`.
   */
  stateDirectories: { runtime: string; session: string };

  /** Asked once the runtime knows which tools it offers. */
  promptsFor(toolNames: readonly string[]): AgentPrompts;
  /** Beside the runtime's own. */
  tools: readonly AgentTool[];
  /** A folder in the form of a Claude plugin, for a runtime that offers Skills by itself. */
  skills?: { pluginPath: string; slugs: readonly string[] } | undefined;
  disallowedTools: readonly string[];
  canUseTool: CanUseTool;
  /** Asked after each batch of calls: what the agent that made them shall read before it goes on. */
  takeInstructions?(subagentId?: string): string | undefined;
  /** As it is now: the person may change it in mid-turn. */
  permissionMode(): PermissionMode;

  /** The runtime's own session to go on with. One that is gone or unreadable fails the query as "session_not_found". */
  resume?: { runtimeSessionId: string; file?: string | undefined } | undefined;
  abortSignal: AbortSignal;

  /** With its file, where that lies with the session. */
  onSessionId(runtimeSessionId: string, file?: string): void;
  /** With how many tokens the runtime reckons for the model. */
  onContextWindow?(tokens: number): void;
  onRetry?(status: RetryStatus): void;
}
