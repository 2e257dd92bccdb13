import type { ChatAttachment, ConversationMessage } from "@riziro/shared/messages";

export interface InlineEditResult {
  content: string;
  /** Those that were kept and those that were added; the host has all of them. */
  attachments: ChatAttachment[];
}

/**
 * What a reader may do with a message. What is not given is not offered. Keep the object the same from one drawing to
 * the next, or every message is drawn anew.
 */
export interface MessageActions {
  /** Answers once it is done. Failures are the caller's to report. */
  onDelete?(messageId: string): Promise<void>;
  /** Asks the same question again; also offered where a reply failed or never came. */
  onResend?(question: ConversationMessage): void;
  /** Lets the model write on behind the last reply, which has reached its length. */
  onContinue?(): void;
  onStartEdit?(question: ConversationMessage): void;
  /** Answers whether the edit is stored; if not, the user has been told why and keeps the form. */
  onSubmitEdit?(question: ConversationMessage, edit: InlineEditResult): Promise<boolean>;
  onCancelEdit?(): void;
  /** Goes on with the conversation in a new agent session. Answers once it is done. */
  onMoveToAgent?(): Promise<void>;
  /** Opens the conversation's tree at this message. */
  onOpenHistory?(messageId: string): void;
  /** Shows the next or previous of the messages that stand at the same place. */
  onShowVersion?(messageId: string, step: -1 | 1): void;
}
