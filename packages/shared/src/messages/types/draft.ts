/** Drafts of chats and of agent sessions, messages that wait for a turn to end, and changed texts of previewed files. */
export type DraftKind = "chat" | "agent" | "waiting-messages" | "edited-files";

/** Null when there is nothing any more. */
export type DraftChange = readonly [key: string, value: unknown];
