import type { AgentMessage, SentMessage } from "@riziro/shared/waiting-messages";
import { openKeptDrafts } from "../../../state/drafts/kept-drafts";

const kept = openKeptDrafts<SentMessage>("sent-messages", "刚发送的消息");

const leaving = new Set<string>();

/**
 * A message that has left its composer stays with the host until it has arrived, or is in the composer again. After a sudden
 * end the host puts it there.
 */
export async function whileLeaving<Answer>(
  sessionId: string,
  message: AgentMessage,
  send: () => Promise<Answer>,
): Promise<Answer> {
  const { id } = message;
  if (leaving.has(id)) return send();
  leaving.add(id);
  kept.write([[id, { sessionId, message }]]);
  try {
    return await send();
  } finally {
    forgetSent(message);
  }
}

/** It is in another place. */
export function forgetSent({ id }: AgentMessage): void {
  if (leaving.delete(id)) kept.write([[id, null]]);
}
