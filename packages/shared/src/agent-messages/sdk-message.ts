import type { BlobRef } from "./blob-ref";

/** One message of an agent's stream, and one line of a session's log. Unknown fields are kept by everybody. */
export type SDKMessage =
  | SDKAssistantMessage
  | SDKUserMessage
  | SDKResultMessage
  | SDKSystemMessage
  | SDKToolProgressMessage
  | SDKToolUseSummaryMessage
  | SDKPromptSuggestionMessage;

interface SDKMessageDetails {
  /** Identifies the message. Lines from before there were such ids have none. */
  uuid?: string;
  /** The runtime's own session, not the session that the user sees. */
  session_id?: string;
  /** The tool use that started the sub-agent which speaks here; null for the main agent. */
  parent_tool_use_id?: string | null;
  isSidechain?: boolean;
  /** The runtime repeats it from history. */
  isReplay?: boolean;
  /** The runtime made it up itself. */
  isSynthetic?: boolean;

  _createdAt?: number;
  _durationMs?: number;
  /** The message is still being streamed. */
  _partial?: boolean;
  _channelModelId?: string;
  /** Of the reply before this message, from a provider that counts only when it has finished. */
  _lateUsage?: SDKTokenUsage;
  /** With the record of an interruption: what the turn has used since its last result. */
  _usage?: SDKTokenUsage;
  /** And what that costs. */
  _costUsd?: number | undefined;
  /** What the agent read in the place of the person's words, where that was more than they. */
  _promptText?: string;
  /** Which round of a goal it belongs to; true when nobody counted. */
  _goalIteration?: number | true;
  /** The person has changed the goal in its editor; the text says what. */
  _goalUpdate?: true;
  /** The model gave no visible reply. */
  _emptyOutput?: boolean;
  /** The reply was nothing but a thought, which is shown in its place. */
  _promotedFromThinking?: boolean;
  /** Formed from a line of an older log. */
  _legacy?: true;
  _errorCode?: string;
  _errorTitle?: string;
  _errorDetails?: string[];
  _errorCanRetry?: boolean;
  _errorActions?: SDKErrorAction[];
  /** Long texts that lie in files of their own; the message holds the beginning of each. */
  _riziroBlobs?: BlobRef[];
  /** Only in a page: it has let go of the middle of the long texts. */
  _isAbridged?: true;
  /** Paths of long texts that could not be put back. */
  _unresolvedBlobs?: string[];
  /** Fields that the host adds all begin with an underscore. */
  [hostField: `_${string}`]: unknown;
}

export interface SDKAssistantMessage extends SDKMessageDetails {
  type: "assistant";
  message: {
    /** The id of the reply: the same for all messages into which a runtime has parted it. */
    id?: string;
    role?: "assistant";
    content: SDKContentBlock[];
    model?: string;
    stop_reason?: string | null;
    usage?: SDKTokenUsage;
  };
  error?: { message: string; errorType?: string };
}

export interface SDKUserMessage extends SDKMessageDetails {
  type: "user";
  message: { role?: "user"; content: string | SDKContentBlock[] };
  tool_use_result?: unknown;
  /** The name of `tool_use_result` in older lines. */
  toolUseResult?: unknown;
  priority?: "next" | "now";
}

export interface SDKResultMessage extends SDKMessageDetails {
  type: "result";
  /** Anything but "success" means that the run failed. */
  subtype: Known<"success" | "error_during_execution" | "error_max_turns" | "error_max_budget_usd" | "max_tokens">;
  is_error?: boolean;
  usage?: SDKTokenUsage;
  /** How many replies the model gave. */
  num_turns?: number;
  total_cost_usd?: number;
  modelUsage?: Record<string, { contextWindow?: number }>;
  terminal_reason?: Known<
    | "completed"
    | "empty_output"
    | "max_tokens"
    | "max_turns"
    | "max_budget_usd"
    | "output_validation_failed"
    | "compaction_continuation_limit"
    | "aborted_streaming"
    | "aborted_tools"
    | "tool_deferred"
    | "hook_stopped"
    | "stop_hook_prevented"
  >;
  errors?: string[];
}

export interface SDKSystemMessage extends SDKMessageDetails {
  type: "system";
  subtype: Known<
    | "init"
    | "task_started"
    | "task_progress"
    | "task_notification"
    | "compacting"
    | "compact_boundary"
    | "status"
    | "compact_noop"
    | "compact_skipped"
    | "permission_denied"
    | "task_trigger"
    | "interruption_record"
    | "skill_routing_notice"
  >;
  model?: string;
  message?: string;
  summary?: string;
  status?: string;
  description?: string;
  task_id?: string;
  task_type?: string;
  tool_use_id?: string;
  tool_name?: string;
  last_tool_name?: string;
  output_file?: string;
  decision_reason?: string;
  /** How many tokens the context held before and after a compaction. */
  compact_metadata?: { pre_tokens?: number; post_tokens?: number };
  compact_result?: string;
  compact_error?: string;
  estimated_tokens?: number;
  estimated_tokens_delta?: number;
  usage?: unknown;
}

interface SDKToolProgressMessage extends SDKMessageDetails {
  type: "tool_progress";
  tool_use_id: string;
  tool_name?: string;
  elapsed_time_seconds?: number;
  task_id?: string;
}

interface SDKToolUseSummaryMessage extends SDKMessageDetails {
  type: "tool_use_summary";
  summary: string;
  preceding_tool_use_ids: string[];
}

interface SDKPromptSuggestionMessage extends SDKMessageDetails {
  type: "prompt_suggestion";
}

export interface SDKTokenUsage {
  input_tokens?: number;
  output_tokens?: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
}

export type SDKContentBlock =
  | { type: "text"; text: string }
  | { type: "thinking"; thinking: string; signature?: string }
  | { type: "tool_use"; id: string; name: string; input: unknown }
  | {
      type: "tool_result";
      tool_use_id: string;
      content?: unknown;
      is_error?: boolean;
      images?: { path: string; filename: string; mediaType: string }[];
      /** What the host has seen a command change. */
      riziroFileChanges?: { path: string; source: string }[];
      /** How many changed files there are beside the listed ones. */
      riziroMoreFileChanges?: number;
      /** What the call has left where no rewind reaches. */
      riziroLeft?: LeftOutside;
    }
  | { type: "image"; source?: unknown };

export interface LeftOutside {
  /** What was done, in words: "创建待办「买菜」". */
  what: string;
  /** By which a tool server finds out whether it is still there. Without this it counts as that. */
  record?: { server: string; id: string };
}

/** What the user can do about an error that a conversation shows. */
export interface SDKErrorAction {
  /** The letter that chooses it. */
  key: string;
  label: string;
  action: string;
  payload?: unknown;
}

/** These values, and others that newer runtimes may send. */
type Known<Value extends string> = Value | (string & {});
