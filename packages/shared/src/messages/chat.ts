import { push, request } from "./row";
import type {
  AutoTitleRequest,
  BranchTreeSnapshot,
  ChatAttachment,
  ChatRequestReceipt,
  ChatSendRequest,
  ChatStreamComplete,
  ChatStreamDelta,
  ChatStreamError,
  ChatStreamToolActivity,
  ConversationMessage,
  ConversationMeta,
  ConversationSearchHit,
  CoreChatRequestStatus,
  CoreChatSnapshot,
  FileDialogSelection,
  GenerateTitleRequest,
  RecentMessages,
  RecentMessagesOptions,
} from "./types/chat";

/** Chat mode: conversations, their branches and attachments, and replies as they stream in. */
export const chatMessages = {
  "chat:list-conversations": request<[includeArchived?: boolean], ConversationMeta[]>().scoped("listConversations"),
  "chat:create-conversation": request<
    [title?: string, modelId?: string, channelId?: string],
    ConversationMeta
  >().scoped("createConversation"),
  "chat:get-messages": request<[id: string], ConversationMessage[]>().scoped("getConversationMessages"),
  "chat:get-recent-messages": request<
    [id: string, limit: number, options?: RecentMessagesOptions],
    RecentMessages
  >().scoped("getRecentMessages"),
  "chat:update-title": request<[id: string, title: string], ConversationMeta>().scoped("updateConversationTitle"),
  "chat:auto-title": request<[input: AutoTitleRequest], ConversationMeta | null>().scoped("autoTitleConversation"),
  "chat:regenerate-title": request<
    [id: string, channelId?: string, modelId?: string],
    ConversationMeta | null
  >().scoped("regenerateConversationTitle"),
  "chat:delete-conversation": request<[id: string], void>().scoped("deleteConversation"),
  "chat:update-conversation-model": request<[id: string, modelId: string, channelId: string], ConversationMeta>()
    .scoped("updateConversationModel")
    .scoped("composer.chat.updateModel"),
  "chat:send-message": request<[input: ChatSendRequest]>().scopedAt("sendMessage", 1),
  "chat:submit-request": request<[input: ChatSendRequest], ChatRequestReceipt>().scopedAt("submitChatRequest", 1),
  "chat:request-status": request<[input: { conversationId: string; runId: string }], CoreChatRequestStatus>().scopedAt(
    "getChatRequestStatus",
    1,
  ),
  "chat:stop-generation": request<[conversationId: string, runId?: string]>().scopedAt("stopGeneration", 2),
  "chat:delete-message": request<[conversationId: string, messageId: string], ConversationMessage[]>().scoped(
    "deleteMessage",
  ),
  "chat:truncate-messages-from": request<
    [conversationId: string, messageId: string, preserveFirstMessageAttachments: boolean],
    ConversationMessage[]
  >()
    .sending((conversationId: string, messageId: string, preserveFirstMessageAttachments: boolean = false) => [
      conversationId,
      messageId,
      preserveFirstMessageAttachments,
    ])
    .scoped("truncateMessagesFrom"),
  "chat:get-branch": request<[conversationId: string], ConversationMessage[]>().scoped("getBranch"),
  "chat:set-active-path": request<[conversationId: string, path: string[]], ConversationMeta>().scoped("setActivePath"),
  "chat:get-branch-tree": request<[conversationId: string], BranchTreeSnapshot>().scoped("getBranchTree"),
  "chat:fork-branch-at": request<
    [conversationId: string, anchorId: string, payload: Pick<ConversationMessage, "role" | "content" | "attachments">],
    ConversationMessage
  >().scoped("forkBranchAt"),
  "chat:get-message-content": request<[conversationId: string, messageId: string], string>().scoped(
    "getMessageContent",
  ),
  "chat:update-context-dividers": request<[conversationId: string, dividers: string[]], void>().scoped(
    "updateContextDividers",
  ),
  "chat:generate-title": request<[input: GenerateTitleRequest], string | null>().scoped("generateTitle"),
  "chat:save-attachment": request<
    [input: { conversationId: string; filename: string; mediaType: string; data: string }],
    { attachment: ChatAttachment }
  >().scopedAt("saveAttachment", 1),
  /** Here and below, `sessionId` is the agent session whose message names the file: only its folders are looked into. */
  "chat:read-attachment": request<[localPath: string, sessionId?: string], string>().scoped("readAttachment"),
  /** Answers a `data:` address. Pages have no network of their own. */
  "attachment:fetch-picture": request<[address: string], string>().as("fetchPicture"),
  "chat:copy-image": request<[localPath: string, sessionId?: string], boolean>().scoped("copyImage"),
  "chat:save-image-as": request<[localPath: string, defaultFilename?: string, sessionId?: string], boolean>().scoped(
    "saveImageAs",
  ),
  "chat:save-resource-file-as": request<[resourceRelativePath: string, defaultFilename?: string], boolean>().scoped(
    "saveResourceFileAs",
  ),
  "chat:delete-attachment": request<[localPath: string]>().scoped("deleteAttachment"),
  "chat:open-file-dialog": request<[], FileDialogSelection>()
    .scoped("openFileDialog")
    .scoped("composer.chat.openFileDialog")
    .scoped("composer.agent.openFileDialog"),
  "chat:extract-attachment-text": request<[localPath: string, sessionId?: string], string>().scoped(
    "extractAttachmentText",
  ),
  "chat:parse-paper": request<unknown[]>(),
  "chat:parse-paper-by-path": request<unknown[]>(),
  "chat:estimate-paper-pages": request<unknown[]>(),
  "chat:toggle-pin": request<[id: string], ConversationMeta>().scoped("togglePinConversation"),
  "chat:toggle-archive": request<[id: string], ConversationMeta>().scoped("toggleArchiveConversation"),
  "chat:search-messages": request<[query: string], ConversationSearchHit[]>().scoped("searchConversationMessages"),
  "chat:get-tutorial-content": request<[], string>().scoped("getTutorialContent"),
  "chat:create-welcome-conversation": request<[], ConversationMeta | null>().scoped("createWelcomeConversation"),
  "chat:get-frp-guide-content": request().scoped("getFrpGuideContent"),
  "chat:stream:chunk": push<[event: ChatStreamDelta]>().as("onStreamChunk"),
  "chat:stream:reasoning": push<[event: ChatStreamDelta]>().as("onStreamReasoning"),
  "chat:stream:complete": push<[event: ChatStreamComplete]>().as("onStreamComplete"),
  "chat:stream:error": push<[event: ChatStreamError]>().as("onStreamError"),
  "chat:stream:tool-activity": push<[event: ChatStreamToolActivity]>().as("onStreamToolActivity"),
  "chat:stream:user": push<[event: { conversationId: string; message: ConversationMessage }]>().as("onStreamUser"),

  "core-chat:snapshot": push<[snapshot: CoreChatSnapshot]>().as("onCoreChatSnapshot"),
};
