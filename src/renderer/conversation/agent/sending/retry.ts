import { promptTextOf } from "@riziro/shared/agent-messages";
import type { Store } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { newMessage } from "./agent-message";
import { submitAgentMessage } from "./send-draft";

/** With the names of its files, which lie where they lay. */
function lastPrompt(store: Store, sessionId: string): string | undefined {
  return store.get(agentStateOf(sessionId).messages).map(promptTextOf).findLast(Boolean);
}

export async function retry(store: Store, sessionId: string): Promise<void> {
  const prompt = lastPrompt(store, sessionId);
  if (prompt) await submitAgentMessage(store, sessionId, newMessage(prompt));
}
