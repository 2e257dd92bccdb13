/** What of a session's goal is open on the screen. */
import type { AgentGoal } from "@riziro/shared/goals";
import { atom } from "jotai";

/** The person is asked whether a new goal may take the place of an unfinished one. */
interface Replacement {
  before: AgentGoal;
  answer(isWanted: boolean): void;
}

function createState() {
  return {
    /** As it was when its editor was opened; null while that is closed. */
    editor: atom<AgentGoal | null>(null),
    isStatusOpen: atom(false),
    replacement: atom<Replacement | null>(null),
  };
}

const states = new Map<string, ReturnType<typeof createState>>();

export function goalDialogsOf(sessionId: string) {
  const state = states.get(sessionId) ?? createState();
  states.set(sessionId, state);
  return state;
}
