export { compactLog, type CompactedLines } from "./compact-log";
export { dayKeyOf } from "./daily-tokens";
export {
  createMessageStore,
  type MessagePageRequest,
  type MessageStore,
  type MessageStoreOptions,
} from "./message-store";
export { getPiStatePath, isPiStateDocument, type PiSessionState, type PiStateDocument } from "./pi-state";
export { loggedSessions, rebuildSessionIndex } from "./rebuild-session-index";
export { companionPaths, contextUsagePathOf, messagePathIn } from "./session-files";
export { isValidSessionIndex, type AgentSessionIndex, type StoredAgentSession } from "./session-index";
export { createSessionIndexStore, type SessionIndexStore } from "./session-index-store";
export {
  createSessionPersistence,
  type PersistenceOutcome,
  type PersistenceReceipt,
  type SessionPersistence,
  type SessionPersistenceOptions,
} from "./session-persistence";
