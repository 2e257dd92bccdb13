/** A Chat conversation in lists. */
export interface ConversationMeta {
  id: string;
  title: string;
  modelId?: string;
  channelId?: string;
  workspaceId?: string;
  createdAt: number;
  updatedAt: number;
  pinned?: boolean;
  archived?: boolean;
  /** Message ids from a root down the tree: the branch that the user sees. */
  activePath?: string[];
  /** Messages after which the model forgets what was before. */
  contextDividers?: string[];
  isWelcome?: boolean;
}

export interface ConversationMessage {
  id: string;
  parentId: string | null;
  role: "user" | "assistant" | "system";
  content: string;
  createdAt: number;
  model?: string;
  reasoning?: string;
  stopped?: boolean;
  error?: unknown;
  attachments?: ChatAttachment[];
  toolActivities?: ChatToolActivity[];
}

export interface ChatAttachment {
  id: string;
  filename: string;
  mediaType: string;
  /** Names the stored file to the host; no path that a page could open. */
  localPath: string;
  size: number;
}

export interface ChatSendRequest {
  conversationId: string;
  /** Chosen by the page; every push about this turn carries it. */
  runId: string;
  userMessage: string;
  /** Always empty: the host knows the history. */
  messageHistory: [];
  channelId: string;
  modelId: string;
  /** How many of the latest user turns the model is given. */
  contextLength?: number;
  contextDividers?: string[];
  attachments?: ChatAttachment[];
  thinkingEnabled?: true;
  systemMessage?: string;
  enabledToolIds?: string[];
  /** The user's message when it is stored already. */
  pendingUserMessageId?: string;
  fork?: { anchorMessageId: string; expectedActiveTailId: string };
}

export interface ChatRequestReceipt {
  version: 1;
  accepted: true;
  runId: string;
  conversationId: string;
}

export interface CoreChatRequestStatus {
  version: 1;
  conversationId: string;
  runId: string;
  found: boolean;
  live: boolean;
  state: "pending" | "completed" | "stopped" | "failed" | "interrupted";
  userMessageSaved: boolean;
  messageId?: string;
}

export interface BranchTreeSnapshot {
  nodes: Record<string, BranchTreeNode>;
  rootIds: string[];
  activePath: string[];
}

export interface BranchTreeNode {
  id: string;
  parentId: string | null;
  role: ConversationMessage["role"];
  createdAt: number;
  preview: string;
  childIds: string[];
}

export interface ConversationSearchHit {
  conversationId: string;
  conversationTitle: string;
  messageId: string;
  role: ConversationMessage["role"];
  snippet: string;
  matchStart: number;
  matchLength: number;
  archived: boolean;
  version: { source: "current" } | { source: "discarded"; editedAt: number; reason: string };
  segmentEntryId?: string;
}

/** Text that names a conversation for the title model. */
export interface AutoTitleRequest {
  conversationId: string;
  channelId: string;
  modelId: string;
}

/** What the user picked in the system's file dialog; data is Base64. */
export interface FileDialogSelection {
  files: { filename: string; mediaType: string; data: string; size: number }[];
  largeFiles?: { filename: string; mediaType: string; size: number; path: string }[];
  skippedFiles?: {
    filename: string;
    mediaType: string;
    path: string;
    size?: number;
    reason: "unreadable";
    message: string;
  }[];
}

interface ChatStreamEvent {
  conversationId: string;
  runId: string;
}
export interface ChatStreamDelta extends ChatStreamEvent {
  delta: string;
}
export type ChatStreamComplete = ChatStreamEvent;
export interface ChatStreamError extends ChatStreamEvent {
  error: string;
  code?: string;
}
export interface ChatStreamToolActivity extends ChatStreamEvent {
  activity: ChatToolActivity;
}

export interface ChatToolActivity {
  type: "start" | "result";
  toolName: string;
  toolCallId: string;
  result?: string;
  isError?: boolean;
  input?: unknown;
}

/** What a Core knows of its conversations, with ids as pages use them. */
export interface CoreChatSnapshot {
  targetId: string;
  generation: number;
  conversations: ConversationMeta[];
  activeRuns: { conversationId: string; runId: string }[];
}
