import { setTimeout as wait } from "node:timers/promises";
import type { AgentSendRequest, RequestName, SDKMessagePage } from "@riziro/shared/messages";
import type { CoreTargets } from "./selection";

const LONGEST_ABSENCE_MS = 30_000;

interface Sent {
  name: RequestName;
  /** As the Core has got them. */
  args: readonly unknown[];
  windowId?: string | undefined;
}

/**
 * The line broke while a message for an agent was on its way. Nothing is sent a second time on a guess: the session's log
 * says whether it has come, as soon as the Core is back.
 */
export async function hasArrived(targets: CoreTargets, { name, args, windowId }: Sent): Promise<boolean> {
  if (name !== "agent:send-message" && name !== "agent:queue-message") return false;
  const [{ sessionId, uuid }] = args as [AgentSendRequest];
  const { targetId } = targets.selection(windowId);
  const until = Date.now() + LONGEST_ABSENCE_MS;
  while (uuid && Date.now() < until) {
    await wait(250, undefined, { ref: false });
    const { targetId: now, client } = targets.selection(windowId);
    if (now !== targetId) return false;
    if (!client) continue;
    const question = client.ask({ route: "messagePage", id: sessionId, query: { turns: 2 } });
    const page = (await question.catch(() => undefined)) as SDKMessagePage | undefined;
    if (page) return page.messages.some((message) => message.uuid === uuid);
  }
  return false;
}
