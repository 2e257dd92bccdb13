/** Other ways for a conversation to go on: from an earlier message, in a fork, or in a fresh session after a handoff. */
export { createConversationWriter, type ConversationWriter } from "./conversation";
