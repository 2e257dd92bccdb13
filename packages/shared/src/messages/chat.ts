/*
 * Maps chat message names to rows built by chaining: `request` or `push` fixes the types,
 * `servedByCore` names the service that answers, and `as` or `scopedAt` gives the name under which
 * a page reaches the row. The types in `desktop-api.ts` are derived from such rows, so a changed
 * argument tuple or answer changes the page's function as well. A request becomes a function that
 * returns a promise, and a push becomes one that takes a callback and returns a release function.
 * Sending a message is one request, while the reply comes separately through the `chat:stream:`
 * pushes, so a page has to listen as well as send.
 */
import { push, request } from "./row";
import type {
  AutoTitleRequest,
  BranchTreeSnapshot,
  ChatAttachment,
  ChatRequestReceipt,
  AttachmentUpload,
  ChatSendRequest,
  ChatStreamComplete,
  ChatStreamDelta,
  ChatStreamError,
  ChatStreamRest,
  ChatStreamToolActivity,
  ConversationChange,
  ConversationMessage,
  ConversationMeta,
  ConversationSearchHit,
  CoreChatRequestStatus,
  FileDialogSelection,
  RecentMessages,
  RecentMessagesOptions,
} from "./types/chat";

/**
 * The helpers are functions rather than ready-made rows because each row has to supply its own
 * type arguments, and each call starts a new chain. Both parameters have defaults here, so a row
 * may leave out the answer: "chat:send-message" gives only `[input: ChatSendRequest]` and its
 * answer stays `unknown`, which a caller must narrow before use. The helper passes nothing but the
 * service, so rows that also need a `needs` option, such as "chat:request-status" and
 * "chat:stop-generation", spell out `request` and `servedByCore` themselves.
 */
const chatRequest = <Arguments extends readonly unknown[] = [], Answer = unknown>() =>
  request<Arguments, Answer>().servedByCore("chat");
/**
 * For rows whose answer is a `ConversationMeta`, a list of them, or one that may be null; a row
 * that answers messages, text or nothing uses `chatRequest`, although both go to the service
 * "chat". `Answer` is not constrained here, so the compiler does not notice a row that picks the
 * wrong helper. The `undefined` only holds the second place, so that the options land in the
 * third. Names with dots work as elsewhere: "composer.chat.updateModel" is reached as `composer`,
 * then `chat`, then `updateModel`.
 */
const conversationRequest = <Arguments extends readonly unknown[], Answer>() =>
  request<Arguments, Answer>().servedByCore("chat", undefined, { answers: "conversation" });
/**
 * Used by the rows that hand out a copy of an attachment: "chat:save-image-as" and
 * "attachment:copy-to-open". Reading or deleting an attachment goes to "chat" instead, so the
 * service depends on what is done with the file and not on the path, which is `localPath` in all
 * four. Neither type parameter has a default, so a row that names its arguments must name its
 * answer too.
 */
const copiedRequest = <Arguments extends readonly unknown[], Answer>() =>
  request<Arguments, Answer>().servedByCore("copied-attachment");
/**
 * Serves "chat:save-attachment" and "chat:extract-attachment-text", which therefore go to another
 * service than "chat:read-attachment". The first ends in `scopedAt("saveAttachment", 1)`: the
 * page's function takes the input at position 0 and an optional expected scope at position 1. In
 * the `scopedAt` rows below, the number equals the count of the message's own parameters, as in
 * "chat:stop-generation" with two parameters and the number 2. A parameter added to such a row
 * moves the scope, so the number has to move with it.
 */
const draftFileRequest = <Arguments extends readonly unknown[], Answer>() =>
  request<Arguments, Answer>().servedByCore("chat-keeping");
/** What it needs is this machine's: a dialog, or files of the program. */
const requestHere = <Arguments extends readonly unknown[] = [], Answer = unknown>() =>
  request<Arguments, Answer>().servedByCore("chat", undefined, { byDesktop: true });

/** Chat mode: conversations, their branches and attachments, and replies as they stream in. */
export const chatMessages = {
  "chat:list-conversations": conversationRequest<[includeArchived?: boolean], ConversationMeta[]>().as(
    "listConversations",
  ),
  "chat:create-conversation": conversationRequest<
    [title?: string, modelId?: string, channelId?: string],
    ConversationMeta
  >().as("createConversation"),
  "chat:get-recent-messages": chatRequest<
    [id: string, limit: number, options?: RecentMessagesOptions],
    RecentMessages
  >().as("getRecentMessages"),
  "chat:update-title": conversationRequest<[id: string, title: string], ConversationMeta>().as(
    "updateConversationTitle",
  ),
  "chat:auto-title": conversationRequest<[input: AutoTitleRequest], ConversationMeta | null>().as(
    "autoTitleConversation",
  ),
  "chat:regenerate-title": conversationRequest<
    [id: string, channelId?: string, modelId?: string],
    ConversationMeta | null
  >().as("regenerateConversationTitle"),
  "chat:delete-conversation": chatRequest<[id: string], void>().as("deleteConversation"),
  "chat:update-conversation-model": conversationRequest<
    [id: string, modelId: string, channelId: string],
    ConversationMeta
  >().as("composer.chat.updateModel"),
  "chat:send-message": chatRequest<[input: ChatSendRequest]>().scopedAt("sendMessage", 1),
  "chat:submit-request": request<[input: ChatSendRequest], ChatRequestReceipt>()
    .servedByCore("chat-submission", "chat:submit-request", { needs: "chat.requests.v1" })
    .scopedAt("submitChatRequest", 1),
  "chat:request-status": request<[input: { conversationId: string; runId: string }], CoreChatRequestStatus>()
    .servedByCore("chat", "chat:request-status", { needs: "chat.requests.v1" })
    .scopedAt("getChatRequestStatus", 1),
  "chat:stop-generation": request<[conversationId: string, runId?: string]>()
    .servedByCore("chat", "chat:stop-generation", { needs: "chat.stop.run.v1" })
    .scopedAt("stopGeneration", 2),
  "chat:delete-message": chatRequest<[conversationId: string, messageId: string], ConversationMessage[]>().as(
    "deleteMessage",
  ),
  /** For plugins: the host asks the Core that has the conversation. */
  "chat:get-branch": chatRequest<[conversationId: string], ConversationMessage[]>(),
  "chat:set-active-path": conversationRequest<[conversationId: string, path: string[]], ConversationMeta>().as(
    "setActivePath",
  ),
  "chat:get-branch-tree": chatRequest<[conversationId: string], BranchTreeSnapshot>().as("getBranchTree"),
  "chat:fork-branch-at": chatRequest<
    [conversationId: string, anchorId: string, payload: Pick<ConversationMessage, "role" | "content" | "attachments">],
    ConversationMessage
  >().as("forkBranchAt"),
  "chat:get-message-content": chatRequest<[conversationId: string, messageId: string], string>().as(
    "getMessageContent",
  ),
  "chat:update-context-dividers": chatRequest<[conversationId: string, dividers: string[]], void>().as(
    "updateContextDividers",
  ),
  "chat:save-attachment": draftFileRequest<[input: AttachmentUpload], { attachment: ChatAttachment }>().scopedAt(
    "saveAttachment",
    1,
  ),
  /** Here and below, `sessionId` is the agent session whose message names the file: only its folders are looked into. */
  "chat:read-attachment": chatRequest<[localPath: string, sessionId?: string], string>().as("readAttachment"),
  /** Answers a `data:` address. Pages have no network of their own. */
  "attachment:fetch-picture": request<[address: string], string>().as("fetchPicture"),
  /** Answers a `data:` address for a picture that no browser opens, such as a layered one or a phone's. */
  "attachment:draw-picture": request<[filename: string, data: string], string>().as("drawPicture"),
  "chat:save-image-as": copiedRequest<[localPath: string, defaultFilename?: string, sessionId?: string], boolean>().as(
    "saveImageAs",
  ),
  "chat:save-resource-file-as": requestHere<[resourceRelativePath: string, defaultFilename?: string], boolean>().as(
    "saveResourceFileAs",
  ),
  /** Answers where a copy lies that other views and programs can open. The person may have changed it in one of them. */
  "attachment:copy-to-open": copiedRequest<
    [localPath: string, filename: string],
    { filePath: string; isChanged: boolean }
  >().as("copyAttachmentToOpen"),
  "chat:delete-attachment": chatRequest<[localPath: string]>().as("deleteAttachment"),
  "chat:open-file-dialog": requestHere<[], FileDialogSelection>().as("openFileDialog"),
  "chat:extract-attachment-text": draftFileRequest<[localPath: string, sessionId?: string], string>().as(
    "extractAttachmentText",
  ),
  "chat:toggle-pin": conversationRequest<[id: string], ConversationMeta>().as("togglePinConversation"),
  "chat:toggle-archive": conversationRequest<[id: string], ConversationMeta>().as("toggleArchiveConversation"),
  "chat:search-messages": chatRequest<[query: string], ConversationSearchHit[]>().as("searchConversationMessages"),
  "chat:get-tutorial-content": requestHere<[], string>().as("getTutorialContent"),
  "chat:create-welcome-conversation": conversationRequest<[], ConversationMeta | null>().as(
    "createWelcomeConversation",
  ),
  "chat:get-frp-guide-content": requestHere<[], string>().as("getFrpGuideContent"),
  /** Long lists are not read anew for one of theirs. What changes many is told as a catalog. */
  "chat:conversation-changed": push<[change: ConversationChange]>().servedByCore("chat").as("onConversationChanged"),
  "chat:stream:chunk": push<[event: ChatStreamDelta]>().servedByCore("chat").as("onStreamChunk"),
  "chat:stream:reasoning": push<[event: ChatStreamDelta]>().servedByCore("chat").as("onStreamReasoning"),
  "chat:stream:complete": push<[event: ChatStreamComplete]>().servedByCore("chat").as("onStreamComplete"),
  "chat:stream:error": push<[event: ChatStreamError]>().servedByCore("chat").as("onStreamError"),
  "chat:stream:tool-activity": push<[event: ChatStreamToolActivity]>().servedByCore("chat").as("onStreamToolActivity"),
  "chat:stream:rest": push<[event: ChatStreamRest]>().servedByCore("chat").as("onStreamRest"),
  "chat:stream:user": push<[event: { conversationId: string; message: ConversationMessage }]>()
    .servedByCore("chat")
    .as("onStreamUser"),
};
