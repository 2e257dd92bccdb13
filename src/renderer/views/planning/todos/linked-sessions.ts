import type { PlanningTodo } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { agentSessionsByIdAtom } from "../../../state/agents";

/** Those that have worked on the todo and are still there. */
export function useLinkedSessions({ sessionLinks }: PlanningTodo): AgentSessionRecord[] {
  const all = useAtomValue(agentSessionsByIdAtom);
  return sessionLinks.flatMap(({ sessionId }) => all.get(sessionId) ?? []);
}
