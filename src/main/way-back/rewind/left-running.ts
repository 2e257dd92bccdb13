/**
 * What the turns that are taken back have started, and what still runs. It would go on writing, and nobody could take that
 * back any more. When only files go back, the agent still knows of its servers: they go on, and show the files as they are.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindPlan } from "@riziro/shared/messages";
import type { LeftRunning } from "../../agents/processes";
import { marksOf } from "./followed";
import type { RewindPorts } from "./ports";

export async function leftRunning(
  { processes }: RewindPorts,
  messages: readonly SDKMessage[],
  plan: RewindPlan,
): Promise<LeftRunning[]> {
  const callsOf = (part: RewindPlan) => new Set(marksOf(messages, part).callIds);
  const ofConversation = plan.conversation ? callsOf(plan) : new Set<string>();
  // Files go back with their whole turn, also where the conversation parts it.
  const ofFiles = plan.shadowTurns ? callsOf({ ...plan, conversation: undefined }) : [];
  const left = await processes.leftBy(plan.sessionId, new Set([...ofConversation, ...ofFiles]));
  return left.filter(({ toolUseId, isService }) => ofConversation.has(toolUseId) || !isService);
}

/** Answers the names of those that have withstood. */
export async function endAll(left: readonly LeftRunning[]): Promise<string[]> {
  const ends = await Promise.all(left.map(({ end }) => end().catch(() => false)));
  return left.flatMap(({ name }, place) => (ends[place] ? [] : name));
}
