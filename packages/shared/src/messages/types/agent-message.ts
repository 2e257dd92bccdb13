import type { SDKMessage } from "../../agent-messages";

export type * from "../../agent-messages/sdk-message";

/** What to read of a session's log: its end, or whole turns counted back from a place. */
export type SDKMessagePageRequest = { tail: number; before?: number } | { turns: number; before?: number };

export interface SDKMessagePage {
  messages: SDKMessage[];
  total: number;
  startIndex: number;
  /** The desktop's own pages count their last message in; pages of a Core end before this index. */
  endIndex: number;
  hasMore: boolean;
  /** Another one whenever the log has changed. */
  revision?: string;
  messageIndexes?: number[];
  issues?: SDKMessageIssue[];
}

export interface SDKMessageIssue {
  path: string;
  code: string;
  /** The line of the log that it concerns. */
  index?: number;
}

export interface SDKMessagePayload {
  revision: string;
  message: SDKMessage;
  issues: SDKMessageIssue[];
}
