/**
 * Drafts of chats and of agent sessions, and the names of what is attached to them; messages that have left them, until an
 * agent has them, and those that wait for a turn to end; changed texts of previewed files, and of messages that were sent
 * before; begun answers to what agents ask; the quick task.
 */
export type DraftKind =
  | "chat"
  | "agent"
  | "attachments"
  | "sent-messages"
  | "waiting-messages"
  | "edited-files"
  | "edited-messages"
  | "begun-answers"
  | "quick-task";

/** Null when there is nothing any more. */
export type DraftChange = readonly [key: string, value: unknown];

/** A file that waits with its message. Its id is the page's. */
export interface HeldFile {
  sessionId: string;
  id: string;
}

/** Where an agent finds a file of its message. */
export interface PlacedFile {
  filename: string;
  path: string;
}
