import type { SDKErrorAction, SDKMessage, SDKUserMessage } from "@riziro/shared/agent-messages";
import type { AgentQueryRequest } from "./query";
import type { TranscriptForm } from "./transcript";

/** A failure in words for the person, with what they can do about it. */
export interface TypedAgentError {
  code: string;
  title: string;
  message: string;
  details?: string[];
  actions: SDKErrorAction[];
  canRetry: boolean;
  originalError?: string;
}

/** What only agents of this runtime read in the system prompt: its own ways with what all agents have. */
export interface RuntimeGuidance {
  /** The arguments of its tool "Edit". */
  editArguments: string;
  /** How its tools differ from what is said of tools. `offers` knows those of the turn. */
  tools?(offers: (toolName: string) => boolean): string;
  /** In workspaces with a memory. */
  fileMemory?: string;
}

/** The host's side of a runtime. What it can at all stands in `AGENT_RUNTIMES`, for everybody. */
export interface AgentRuntimeAdapter {
  readonly guidance: RuntimeGuidance;
  /** Without one, the model is told the history after each rewind and fork. */
  readonly transcriptForm?: TranscriptForm;
  /**
   * One turn. While an assistant message grows it comes again and again, `_partial` and under the uuid that its final
   * form will have. When the stream has ended, the runtime's own processes are gone. What its commands have left
   * running is gone too after a stop; otherwise it stays in `processes`. What was used up is not in its result: the
   * allowance hears of that.
   */
  query(request: AgentQueryRequest): AsyncIterable<SDKMessage>;
  /** Ends the session's query at once; its stream ends soon after. Nothing happens without one. */
  abort(sessionId: string): void;
  /** For a runtime with sub-agents: the one that a "task_started" has named ends, and its agent goes on without it. */
  stopSubAgent?(sessionId: string, taskId: string): Promise<void>;
  /**
   * Resolves once the running turn has taken the message. With `interrupt` the current step ends for it. A turn can end
   * before the model has read it: then the runtime's record does not hold its uuid.
   */
  joinTurn(
    sessionId: string,
    message: SDKUserMessage & { uuid: string; priority: "next" | "now" },
    options: { interrupt?: boolean; isCurrent?(): boolean; onAccepted?(): void },
  ): Promise<void>;
  /** Loads what the first turn would have to wait for. It never fails, and holds nothing else up. */
  warmUp(): unknown;
  dispose(): void;
}
