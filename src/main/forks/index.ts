/** Other ways for a conversation to go on: from an earlier message, in a fork, or in a fresh session after a handoff. */
import type { PageMessages } from "@riziro/desktop";
import { createSessionRewind } from "./files/rewind-session";
import { createForking } from "./fork";
import { registerForkHandlers } from "./handlers";
import { createHandoff } from "./handoff";
import type { ForksPorts } from "./ports";

export { createCheckpoints } from "./checkpoints";
export { createConversationWriter, type ConversationWriter } from "./conversation";
export type { Fork, ForksPorts } from "./ports";

export function createForks(ports: ForksPorts) {
  const parts = {
    ...createForking(ports),
    createHandoffSession: createHandoff(ports),
    rewindSession: createSessionRewind(ports),
  };
  return { registerHandlers: (messages: PageMessages) => registerForkHandlers(messages, parts) };
}
