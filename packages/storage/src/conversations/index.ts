export { createConversationStore, type ConversationStore } from "./conversation-store";
export type { ConversationStorePorts } from "./ports";
