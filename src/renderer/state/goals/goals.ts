import type { AgentGoal } from "@riziro/shared/goals";
import { atom, useAtomValue, type Atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import type { Store } from "../core-target/core-target-atoms";
import { followOwner } from "../core-target/follow-owner";

/** The goal that each session has now, by the session's id. */
export const goalsAtom = atom<ReadonlyMap<string, AgentGoal>>(new Map());

const atoms = new Map<string, Atom<AgentGoal | undefined>>();

export function goalAtomOf(sessionId: string): Atom<AgentGoal | undefined> {
  const known = atoms.get(sessionId) ?? atom((get) => get(goalsAtom).get(sessionId));
  atoms.set(sessionId, known);
  return known;
}

export const useGoal = (sessionId: string): AgentGoal | undefined => useAtomValue(goalAtomOf(sessionId));

/**
 * Keeps them as whoever pursues them has them; returns the end of it. `onChange` gets what has changed, and not what was
 * loaded first.
 */
export function followGoals(store: Store, onChange?: (goal: AgentGoal, before: AgentGoal | undefined) => void) {
  let isFirst = true;
  function take(goals: readonly AgentGoal[]): void {
    const before = store.get(goalsAtom);
    store.set(goalsAtom, new Map(goals.map((goal) => [goal.sessionId, goal])));
    if (!isFirst) {
      for (const goal of goals) {
        const known = before.get(goal.sessionId);
        if (known?.revision !== goal.revision) onChange?.(goal, known);
      }
    }
    isFirst = false;
  }
  return followOwner(
    store,
    () =>
      followHost<AgentGoal[]>({
        name: "Goal",
        load: () => desktopAPI.listGoals(),
        subscribe: (_, reload) => desktopAPI.onGoalEvent(reload),
        take,
      }),
    () => {
      store.set(goalsAtom, new Map());
      isFirst = true;
    },
  );
}
