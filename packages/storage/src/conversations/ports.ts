/** What the conversation store needs from others. */
export interface ConversationStorePorts {
  conversationsIndexPath: string;
  conversationsDir: string;
  blobsDir: string;
  /** Removes all attachments of a conversation. */
  deleteConversationAttachments(id: string): void;
  /** Removes one attachment by its `localPath`. */
  deleteAttachment(localPath: string): void;
  /** For a host in which a conversation can be on its way out elsewhere. */
  isConversationDeleted?(id: string): boolean;
  /** For a host that writes one conversation from several places: runs the work while nobody else writes. */
  withConversationWrite?<Result>(id: string, work: () => Promise<Result>): Promise<Result>;
}
