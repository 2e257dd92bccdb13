import type { BranchPage, ChatAttachment, ChatToolActivity, ConversationMeta } from "../../conversations";

export type {
  BranchTreeNode,
  BranchTreeSnapshot,
  ChatAttachment,
  ChatToolActivity,
  ConversationMessage,
  ConversationMeta,
  ConversationSearchHit,
} from "../../conversations";

/** One of the conversations is new, different or gone. */
export type ConversationChange = { conversation: ConversationMeta } | { deletedId: string };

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
  /** The model learns when each question was asked. */
  tellsTime?: true;
  enabledToolIds?: string[];
  /** The user's message when it is stored already. */
  pendingUserMessageId?: string;
  /**
   * For a Core: the message is another wording of this one, and becomes a branch beside it. Not when the branch that the
   * person has seen goes on by now.
   */
  fork?: { anchorMessageId: string; expectedActiveTailId: string | null };
}

export interface AttachmentUpload {
  conversationId: string;
  filename: string;
  mediaType: string;
  /** In base64. */
  data: string;
  /** The same picture as a JPEG that every model takes, where the original is too large for some. */
  forModels?: string;
}

export interface RecentMessagesOptions {
  /** The messages that lead up to this one, instead of the newest. */
  beforeId?: string;
  /** The window shows the conversation: from now on it hears the rest of a reply that is being written. */
  followsReply?: boolean;
}

export interface RecentMessages extends BranchPage {
  /** For who follows: what has arrived so far of the reply that is being written. */
  reply?: ReplyInProgress;
}

export interface ReplyInProgress {
  runId: string;
  /** The stored message that it answers. Of a reply on a Core, neither need be known. */
  questionId?: string;
  model?: string;
  startedAt: number;
  content: string;
  reasoning: string;
  toolActivities: ChatToolActivity[];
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

export interface GenerateTitleRequest {
  userMessage: string;
  channelId: string;
  modelId: string;
  /** What the user has written in the whole conversation; the first message alone when absent. */
  contextMessages?: string[];
}

/** The conversation and the model that names it. */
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
/** The model's service has named the time when it will answer again. */
export interface ChatStreamRest extends ChatStreamEvent {
  ms: number;
}
export interface ChatStreamToolActivity extends ChatStreamEvent {
  activity: ChatToolActivity;
}
