import type { SDKSystemMessage } from "./sdk-message";

/** In a log: the conversation shows these messages as said, and the agent has not read them. Its next prompt tells them. */
export const unheardNote = (_unheard: string[], uuid: string): SDKSystemMessage => ({
  type: "system",
  subtype: "unheard_messages",
  _unheard,
  uuid,
  _createdAt: Date.now(),
});
