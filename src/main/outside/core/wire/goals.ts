/** A Core knows its goals by names of their own, and pages know them by their sessions. */
import { divideGoals, type AgentGoal } from "@riziro/shared/goals";
import type { GoalOverviewEntry, ServedName } from "@riziro/shared/messages";
import { callFor } from "./calls";
import type { Ask, WireForms } from "./form";
import { listSessions } from "./new-sessions";
import { goalProposals } from "./pending-requests";

/**
 * `ofItsGoal` is called while this object is made, before the lines below have run. That works
 * because it is a function declaration; as a `const` it would not exist yet. `askForGoals` may be
 * a `const`, since it is needed first when a request comes.
 */
export const goalForms = {
  "agent:goal-start": {
    // The Core takes one object here, so the page's three arguments become its fields.
    operation: (sessionId, goal, contract) => ["start", [{ sessionId, goal, contract }]],
  },
  "agent:goal-get": { answer: goalOf },
  "agent:goal-update": { answer: ofItsGoal("update", (patch) => ({ patch })) },
  "agent:goal-history": { operation: (sessionId) => ["history", [{ sessionId }]] },
  "agent:goal-list": 0,
  "agent:goal-overview": { answer: overviewOfGoals },
  "agent:goal-proposals": { answer: goalProposals },
  "agent:goal-proposal-respond": 2,
  "agent:goal-pause": { answer: ofItsGoal("pause") },
  "agent:goal-resume": { answer: ofItsGoal("resume") },
  "agent:goal-stop": { answer: ofItsGoal("stop") },
  "agent:goal-clear": { answer: ofItsGoal("clear") },
} satisfies Partial<WireForms<ServedName>>;

/**
 * The rest parameter is the Core's list of arguments: `"list"` alone sends `[]`, while `"history",
 * {}` sends one empty object.
 */
const askForGoals = async (ask: Ask, operation: "list" | "history", ...args: object[]) =>
  (await ask(callFor("goal", [operation, args]))) as readonly AgentGoal[];

/** The one that the session has now. A Core lists those of all sessions. */
async function goalOf(ask: Ask, sessionId: string): Promise<AgentGoal | null> {
  const own = (await askForGoals(ask, "list")).filter((goal) => goal.sessionId === sessionId);
  // The latest start comes first: of goals begun at 10 and 20 the one of 20 is taken. Sorting in
  // place touches just the copy that `filter` made. A session with no goal gives null.
  return own.sort((a, b) => b.startedAt - a.startedAt)[0] ?? null;
}

/** The Core is told of which goal, so that none of another session is ever meant. */
function ofItsGoal(operation: string, rest: (given: unknown) => object = () => ({})) {
  return async (ask: Ask, sessionId: string, given?: unknown) => {
    const goal = await goalOf(ask, sessionId);
    if (!goal) throw new Error("此Core会话没有Goal");
    // `goalId` stands after the spread, so nothing that `rest` returns can put another goal in its
    // place.
    return (await ask(callFor("goal", [operation, [{ ...rest(given), goalId: goal.id }]]))) as AgentGoal;
  };
}

async function overviewOfGoals(ask: Ask) {
  // None of the three needs another's answer, so they are asked together. If one fails, there is
  // no overview at all.
  const [goals, archived, sessions] = await Promise.all([
    askForGoals(ask, "list"),
    askForGoals(ask, "history", {}),
    listSessions(ask),
  ]);
  // A goal can outlast its place in the list of sessions; its title is then undefined and the
  // entry stays.
  const titles = new Map(sessions.map(({ id, title }) => [id, title]));
  const entryOf = (goal: AgentGoal, isArchived: boolean): GoalOverviewEntry => ({
    goal,
    archived: isArchived,
    sessionTitle: titles.get(goal.sessionId),
  });
  return divideGoals(
    goals.map((goal) => entryOf(goal, false)),
    archived.map((goal) => entryOf(goal, true)),
  );
}
