/** Other ways for a conversation to go on: from an earlier message, in a fork, or in a fresh session after a handoff. */
import type { PageMessages } from "@riziro/desktop";
import { createForking } from "./fork";
import { registerForkHandlers } from "./handlers";
import { createHandoff } from "./handoff";
import type { ForkData, ForksPorts } from "./ports";
import { createSuccessor } from "./successor";

export { createConversationWriter, type ConversationWriter } from "./conversation";
export type { ForkData, ForksPorts } from "./ports";

export function createForks(ports: ForksPorts) {
  const forkData: ForkData[] = [];
  const parts = {
    ...createForking(ports, forkData),
    createHandoffSession: createHandoff(ports),
    createSuccessorSession(sessionId: string) {
      const source = ports.sessions.getSession(sessionId);
      if (!source) throw new Error(`Agent 会话不存在: ${sessionId}`);
      return createSuccessor(ports.sessions, source);
    },
  };
  return {
    addForkData: (data: ForkData) => void forkData.push(data),
    registerHandlers: (messages: PageMessages) => registerForkHandlers(messages, parts),
  };
}
