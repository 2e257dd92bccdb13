/** What a Core says of goals, and the name by which it knows each: this host has one for a session. */
import type { MemoryPage } from "@riziro/desktop/memory";
import { ask, type Works } from "./operations";

interface OfGoal {
  goalId: string;
  patch?: object;
}

export function createGoalWorks(page: MemoryPage): Works {
  const list = () => page.call("agent:goal-list");
  // The caller knows a goal by its id, the host by its session. The list is read anew at each call
  // to get from one to the other, and an id that is not in it throws.
  const ofItsSession =
    (name: string) =>
    async ({ goalId, patch }: OfGoal) => {
      const goal = (await list()).find(({ id }) => id === goalId);
      if (!goal) throw new Error("goal not found");
      // Without a patch the session is the sole argument; no `undefined` is passed in its place.
      return ask(page, name, [goal.sessionId, ...(patch ? [patch] : [])]);
    };
  return {
    list,
    start: ({ sessionId, goal, contract }: Record<string, unknown>) =>
      ask(page, "agent:goal-start", [sessionId, goal, contract]),
    async history({ sessionId }: { sessionId?: string }) {
      if (sessionId) return page.call("agent:goal-history", sessionId);
      // Without a session the archived goals are picked from the overview, and each is taken out
      // of its entry.
      const { history } = await page.call("agent:goal-overview");
      return history.filter(({ archived }) => archived).map(({ goal }) => goal);
    },
    update: ofItsSession("agent:goal-update"),
    pause: ofItsSession("agent:goal-pause"),
    resume: ofItsSession("agent:goal-resume"),
    stop: ofItsSession("agent:goal-stop"),
    clear: ofItsSession("agent:goal-clear"),
  };
}
