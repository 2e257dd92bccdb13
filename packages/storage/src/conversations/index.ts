export { createConversationStore, type ConversationStore } from "./conversation-store";
export type { NewMessage } from "./adding-messages";
export type { ConversationStorePorts } from "./ports";
