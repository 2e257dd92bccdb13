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
  uuid?: string;
  /** The runtime's own session, not the session that the user sees. */
  session_id?: string;
  /** The tool use that started the sub-agent which speaks here; null for the main agent. */
  parent_tool_use_id?: string | null;
  isReplay?: boolean;
  isSynthetic?: boolean;
  _createdAt?: number;
  _durationMs?: number;
  _partial?: boolean;
  _channelModelId?: string;
  _goalIteration?: number | true;
  /** Fields that the host adds all begin with an underscore. */
  [hostField: `_${string}`]: unknown;
}

export interface SDKAssistantMessage extends SDKMessageDetails {
  type: "assistant";
  message: {
    role: "assistant";
    content: SDKContentBlock[];
    model?: string;
    stop_reason?: string | null;
    usage?: SDKTokenUsage;
  };
  error?: { message: string; errorType: string };
}

export interface SDKUserMessage extends SDKMessageDetails {
  type: "user";
  message: { role?: "user"; content: string | SDKContentBlock[] };
  tool_use_result?: unknown;
  priority?: "next" | "now";
}

export interface SDKResultMessage extends SDKMessageDetails {
  type: "result";
  subtype: string;
  is_error?: boolean;
  usage?: SDKTokenUsage;
  total_cost_usd?: number;
  modelUsage?: Record<string, { contextWindow?: number }>;
  terminal_reason?: string;
  errors?: string[];
}

export interface SDKSystemMessage extends SDKMessageDetails {
  type: "system";
  subtype: string;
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
  compact_result?: string;
  compact_error?: string;
  usage?: unknown;
}

export interface SDKToolProgressMessage extends SDKMessageDetails {
  type: "tool_progress";
  tool_use_id: string;
  tool_name?: string;
  elapsed_time_seconds?: number;
  task_id?: string;
}

export interface SDKToolUseSummaryMessage extends SDKMessageDetails {
  type: "tool_use_summary";
  summary: string;
  preceding_tool_use_ids: string[];
}

export interface SDKPromptSuggestionMessage extends SDKMessageDetails {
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
    }
  | { type: "image"; source?: unknown };

/** What to read of a session's log: its end, or whole turns counted back from a place. */
export type SDKMessagePageRequest = { tail: number } | { turns: number; before?: number };

export interface SDKMessagePage {
  messages: SDKMessage[];
  total: number;
  startIndex: number;
  /** The desktop's own pages count their last message in; pages of a Core end before this index. */
  endIndex: number;
  hasMore: boolean;
  /** The rest only for pages of a Core. */
  revision?: string;
  messageIndexes?: number[];
  issues?: SDKMessageIssue[];
}

export interface SDKMessageIssue {
  path: string;
  code: string;
}

export interface SDKMessagePayload {
  revision: string;
  message: SDKMessage;
  issues: SDKMessageIssue[];
}
