/** What the conversation store needs from others. */
export interface ConversationStorePorts {
  conversationsIndexPath: string;
  conversationsDir: string;
  blobsDir: string;
  /** Removes all attachments of a conversation. */
  deleteConversationAttachments(id: string): void;
  /** Removes one attachment by its `localPath`. */
  deleteAttachment(localPath: string): void;
}
