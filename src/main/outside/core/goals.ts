/** A Core knows its goals by names of their own, and pages know them by their sessions. */
import { divideGoals, type AgentGoal } from "@riziro/shared/goals";
import type { GoalOverviewEntry } from "@riziro/shared/messages";
import { callFor } from "./requests";
import type { CoreClient } from "./selection";
import { listSessions } from "./sessions";

type Ask = CoreClient["ask"];

/**
 * Both operations travel under the one request name, as a pair of the operation and its list of
 * arguments. The answer is cast and not checked.
 */
const askForGoals = async (ask: Ask, operation: "list" | "history", ...args: object[]) =>
  (await ask(callFor("agent:goal-list", "goal", [operation, args]))) as readonly AgentGoal[];

/** The first is the one that the session has now. */
export async function goalOf(ask: Ask, args: readonly unknown[]): Promise<AgentGoal | null> {
  // Only the first argument counts, and it must be there: an empty list throws here, before the
  // Core is asked.
  const [{ sessionId }] = args as [{ sessionId: string }];
  const [goal = null] = await askForGoals(ask, "list", { sessionId });
  return goal;
}

/**
 * Puts the goal's own name in place of the session's: { sessionId: "s", x: 1 } becomes { x: 1,
 * goalId: "g" }. This costs a question to the Core beforehand, and arguments after the first are
 * dropped.
 */
export async function namingItsGoal(ask: Ask, args: readonly unknown[]): Promise<readonly unknown[]> {
  const [{ sessionId: _, ...rest }] = args as [Record<string, unknown>];
  const goal = await goalOf(ask, args);
  if (!goal) throw new Error("此Core会话没有Goal");
  return [{ ...rest, goalId: goal.id }];
}

export async function overviewOfGoals(ask: Ask) {
  // Asked side by side; if one of them fails, the whole overview fails.
  const [goals, archived, sessions] = await Promise.all([
    askForGoals(ask, "list"),
    askForGoals(ask, "history", {}),
    listSessions(ask),
  ]);
  // A goal whose session is not in the list stays in the overview, with an undefined title.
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
