export { compactLog, type CompactedLines } from "./compact-log";
export { dayKeyOf, type CountedTokens } from "./daily-tokens";
export { createMessageStore, type MessageStore } from "./message-store";
export { loggedSessions, rebuildSessionIndex } from "./rebuild-session-index";
export { pathsBesideLog, contextUsagePathOf, isSessionUuid, messagePathIn } from "./session-files";
export { type StoredAgentSession } from "./session-index";
export { createSessionIndexStore, type SessionIndexStore } from "./session-index-store";
export { createSessionPersistence, type PersistenceReceipt } from "./session-persistence";
