import { setTimeout as wait } from "node:timers/promises";
import type { AgentSendRequest, RequestName, SDKMessagePage } from "@riziro/shared/messages";
import type { CoreClient, CoreTargets } from "./selection";

const LONGEST_ABSENCE_MS = 30_000;
/** What a Core has just taken on may not stand in the log yet, least of all when it was too busy to answer. */
const MOST_LOOKS = 40;

interface Sent {
  name: RequestName;
  /** As the Core has got them. */
  args: readonly unknown[];
  windowId?: string | undefined;
  /** To whom it was sent. */
  to: { readonly targetId: string; readonly client: CoreClient };
}

/**
 * The line broke while a message for an agent was on its way. Nothing is sent a second time on a guess: the session's log
 * says whether it has come, as soon as the Core is back. Absent when nobody could say.
 */
export async function hasArrived(
  targets: CoreTargets,
  { name, args, windowId, to }: Sent,
): Promise<boolean | undefined> {
  if (name !== "agent:send-message" && name !== "agent:queue-message") return false;
  const [{ sessionId, uuid }] = args as [Partial<AgentSendRequest>];
  if (!sessionId || !uuid) return false;
  const until = Date.now() + LONGEST_ABSENCE_MS;
  let looks = 0;
  while (Date.now() < until) {
    await wait(250, undefined, { ref: false });
    const now = targets.selection(windowId);
    // Whoever has turned to another Core is still answered by this one for a while.
    const client = now.targetId === to.targetId ? now.client : to.client;
    const question = client?.ask({ route: "messagePage", id: sessionId, query: { turns: 5 } });
    const page = (await question?.catch(() => undefined)) as SDKMessagePage | undefined;
    if (page?.messages.some((message) => message.uuid === uuid)) return true;
    if (page && ++looks === MOST_LOOKS) return false;
  }
  return undefined;
}
