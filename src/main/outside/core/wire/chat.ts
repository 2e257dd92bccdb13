/** Conversations with models. What a page shows of them is more than a Core gives, and is made of that here. */
import { UNSAFE_STOP } from "@riziro/shared/core";
import { dayLine } from "@riziro/shared/conversations";
import type { AttachmentUpload, ChatSendRequest, ServedName } from "@riziro/shared/messages";
import { readBranchPage } from "./branch-pages";
import { callFor } from "./calls";
import type { WireForms } from "./form";
import { previewOf } from "./previews";

/** A Core forms the messages for the model itself, and knows nothing of their times. */
function withDay({ tellsTime, ...request }: ChatSendRequest): ChatSendRequest {
  if (!tellsTime) return request;
  return { ...request, systemMessage: [request.systemMessage, dayLine(new Date())].filter(Boolean).join("\n\n") };
}

/** A Core gives models the very file that it keeps. */
function withoutOriginal({ forModels, ...upload }: AttachmentUpload): AttachmentUpload {
  if (!forModels) return upload;
  const filename = `${upload.filename.replace(/\.[^.]*$/, "")}.jpg`;
  return { ...upload, filename, mediaType: "image/jpeg", data: forModels };
}

export const chatForms = {
  "chat:list-conversations": 1,
  "chat:create-conversation": 3,
  "chat:get-recent-messages": { answer: readBranchPage },
  "chat:update-title": 2,
  "chat:auto-title": 1,
  "chat:regenerate-title": 3,
  "chat:delete-conversation": 1,
  "chat:update-conversation-model": 3,
  "chat:send-message": { operation: (request) => ["chat:send-message", [withDay(request)]] },
  /** A page knows more of the question. */
  "chat:request-status": {
    operation: ({ conversationId, runId }) => ["chat:request-status", [{ conversationId, runId }]],
  },
  "chat:stop-generation": {
    operation(conversationId, runId) {
      // Another reply may be written by now.
      if (typeof runId !== "string" || !runId) throw new Error(UNSAFE_STOP);
      return ["chat:stop-generation", [conversationId, runId]];
    },
  },
  "chat:delete-message": 2,
  "chat:get-branch": 1,
  "chat:set-active-path": 2,
  "chat:get-branch-tree": 1,
  "chat:fork-branch-at": 3,
  "chat:get-message-content": 2,
  "chat:update-context-dividers": 2,
  "chat:read-attachment": {
    async answer(ask, localPath, sessionId) {
      if (!sessionId) return (await ask(callFor("chat", ["chat:read-attachment", [localPath]]))) as string;
      const file = await previewOf(ask, localPath, { sessionId });
      if (!file) throw new Error("附件不存在或已删除");
      return file.content.toString("base64");
    },
  },
  "chat:save-resource-file-as": "here",
  "chat:delete-attachment": 1,
  "chat:open-file-dialog": "here",
  "chat:toggle-pin": 1,
  "chat:toggle-archive": 1,
  "chat:search-messages": 1,
  "chat:get-tutorial-content": "here",
  "chat:create-welcome-conversation": 0,
  "chat:get-frp-guide-content": "here",
  "chat:submit-request": { operation: (request) => ["chat:submit-request", [withDay(request)]] },
  "chat:save-attachment": { operation: (upload) => ["chat:save-attachment", [withoutOriginal(upload)]] },
  "chat:extract-attachment-text": 1,
  "chat:save-image-as": "here",
  "attachment:copy-to-open": "here",
  "chat-tool:get-all-tools": 0,
  "chat-tool:update-state": 2,
  "chat-tool:update-credentials": 2,
  "chat-tool:test": 1,
} satisfies Partial<WireForms<ServedName>>;
