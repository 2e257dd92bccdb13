/** What a Core says of goals, and the name by which it knows each: this host has one for a session. */
import type { MemoryPage } from "@riziro/desktop/memory";
import type { CoreOperation } from "@riziro/shared/core";

interface Asked {
  sessionId?: string;
  goalId?: string;
}

export function createGoalOperations(page: MemoryPage) {
  const list = async ({ sessionId, goalId }: Asked = {}) =>
    (await page.call("agent:goal-list")).filter(
      (goal) => (!sessionId || goal.sessionId === sessionId) && (!goalId || goal.id === goalId),
    );
  return {
    operations: {
      list,
      async history({ sessionId }: Asked) {
        if (sessionId) return page.call("agent:goal-history", sessionId);
        const { history } = await page.call("agent:goal-overview");
        return history.filter(({ archived }) => archived).map(({ goal }) => goal);
      },
    },
    /** The same, said of the goal's session. */
    async ofSession<Body extends Partial<CoreOperation>>(body: Body): Promise<Body> {
      const [asked] = (body.args ?? []) as readonly Asked[];
      if (!asked?.goalId) return body;
      const [goal] = await list(asked);
      if (!goal) throw new Error("goal not found");
      return { ...body, args: [{ ...asked, sessionId: goal.sessionId }] };
    },
  };
}
