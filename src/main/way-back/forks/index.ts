/** Other ways for a conversation to go on: from an earlier message, in a fork, or in a fresh session after a handoff. */
import type { PageMessages } from "@riziro/desktop";
import { createForking } from "./fork";
import { registerForkHandlers } from "./handlers";
import { createHandoff } from "./handoff";
import type { ForksPorts } from "./ports";
import { createSuccessor } from "./successor";

export { createConversationWriter, type ConversationWriter } from "./conversation";
export { createRuntimeMemories } from "./conversation/runtime-memory";
export type { ForksPorts } from "./ports";

export function createForks(ports: ForksPorts) {
  const parts = {
    ...createForking(ports),
    createHandoffSession: createHandoff(ports),
    createSuccessorSession(sessionId: string) {
      const source = ports.sessions.getSession(sessionId);
      if (!source) throw new Error(`Agent 会话不存在: ${sessionId}`);
      return createSuccessor(ports.sessions, source);
    },
  };
  return {
    registerHandlers: (messages: PageMessages) => registerForkHandlers(messages, parts),
  };
}
