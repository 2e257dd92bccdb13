import { push, request } from "./row";

export const chatMessages = {
  "chat:list-conversations": request<[includeArchived?: boolean]>().scoped("listConversations"),
  "chat:create-conversation":
    request<[title?: string, modelId?: string, channelId?: string]>().scoped("createConversation"),
  "chat:get-messages": request<[id: string]>().scoped("getConversationMessages"),
  "chat:get-recent-messages": request<[id: string, limit: number]>().scoped("getRecentMessages"),
  "chat:update-title": request<[id: string, title: string]>().scoped("updateConversationTitle"),
  "chat:auto-title": request<[input: unknown]>().scoped("autoTitleConversation"),
  "chat:regenerate-title":
    request<[id: string, channelId?: string, modelId?: string]>().scoped("regenerateConversationTitle"),
  "chat:delete-conversation": request<[id: string]>().scoped("deleteConversation"),
  "chat:update-conversation-model": request<[id: string, modelId: string, channelId: string]>()
    .scoped("updateConversationModel")
    .scoped("composer.chat.updateModel"),
  "chat:send-message": request<[input: unknown]>().scopedAt("sendMessage", 1),
  "chat:submit-request": request<[input: unknown]>().scopedAt("submitChatRequest", 1),
  "chat:request-status": request<[input: unknown]>().scopedAt("getChatRequestStatus", 1),
  "chat:stop-generation": request<[conversationId: string, runId?: string]>().scopedAt("stopGeneration", 2),
  "chat:delete-message": request<[conversationId: string, messageId: string]>().scoped("deleteMessage"),
  "chat:truncate-messages-from": request<
    [conversationId: string, messageId: string, preserveFirstMessageAttachments: boolean]
  >()
    .sending((conversationId: string, messageId: string, preserveFirstMessageAttachments: boolean = false) => [
      conversationId,
      messageId,
      preserveFirstMessageAttachments,
    ])
    .scoped("truncateMessagesFrom"),
  "chat:get-branch": request<[conversationId: string]>().scoped("getBranch"),
  "chat:set-active-path": request<[conversationId: string, path: unknown]>().scoped("setActivePath"),
  "chat:get-branch-tree": request<[conversationId: string]>().scoped("getBranchTree"),
  "chat:fork-branch-at": request<[conversationId: string, anchorId: string, payload: unknown]>().scoped("forkBranchAt"),
  "chat:get-message-content": request<[conversationId: string, messageId: string]>().scoped("getMessageContent"),
  "chat:update-context-dividers":
    request<[conversationId: string, dividers: unknown]>().scoped("updateContextDividers"),
  "chat:generate-title": request<[input: unknown]>().scoped("generateTitle"),
  "chat:save-attachment": request<[input: unknown]>().scopedAt("saveAttachment", 1),
  "chat:read-attachment": request<[localPath: string]>().scoped("readAttachment"),
  "chat:copy-image": request<[localPath: string]>().scoped("copyImage"),
  "chat:save-image-as": request<[localPath: string, defaultFilename?: string]>().scoped("saveImageAs"),
  "chat:save-resource-file-as":
    request<[resourceRelativePath: string, defaultFilename?: string]>().scoped("saveResourceFileAs"),
  "chat:delete-attachment": request<[localPath: string]>().scoped("deleteAttachment"),
  "chat:open-file-dialog": request()
    .scoped("openFileDialog")
    .scoped("composer.chat.openFileDialog")
    .scoped("composer.agent.openFileDialog"),
  "chat:extract-attachment-text": request<[localPath: string]>().scoped("extractAttachmentText"),
  "chat:parse-paper": request<unknown[]>(),
  "chat:parse-paper-by-path": request<unknown[]>(),
  "chat:estimate-paper-pages": request<unknown[]>(),
  "chat:toggle-pin": request<[id: string]>().scoped("togglePinConversation"),
  "chat:toggle-archive": request<[id: string]>().scoped("toggleArchiveConversation"),
  "chat:search-messages": request<[query: string]>().scoped("searchConversationMessages"),
  "chat:get-tutorial-content": request().scoped("getTutorialContent"),
  "chat:create-welcome-conversation": request().scoped("createWelcomeConversation"),
  "chat:get-frp-guide-content": request().scoped("getFrpGuideContent"),
  "chat:stream:chunk": push<[payload: unknown]>().as("onStreamChunk"),
  "chat:stream:reasoning": push<[payload: unknown]>().as("onStreamReasoning"),
  "chat:stream:complete": push<[payload: unknown]>().as("onStreamComplete"),
  "chat:stream:error": push<[payload: unknown]>().as("onStreamError"),
  "chat:stream:tool-activity": push<[payload: unknown]>().as("onStreamToolActivity"),
  "chat:stream:user": push<[payload: unknown]>().as("onStreamUser"),

  "core-chat:snapshot": push<[payload: unknown]>().as("onCoreChatSnapshot"),
};
