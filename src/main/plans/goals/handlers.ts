/*
 * Answers the page's messages about goals by passing them to the runner, the archive and the
 * functions handed in. Objectives, contracts and patches go through the readers of `./inputs`
 * before they reach `start` or `update`. The history and the overview join what the runner holds
 * with what is archived, and an id found in both counts as the runner's.
 */
import type { PageMessages } from "@riziro/desktop";
import { divideGoals, type AgentGoal, type GoalContract } from "@riziro/shared/goals";
import type { GoalOverviewEntry, GoalPatch, GoalProposal } from "@riziro/shared/messages";
import type { Sessions } from "../../workplace/sessions";
import { readContract, readGoalPatch, readObjective } from "./inputs";
import type { GoalRunner } from "./runner";

interface HandlerParts {
  /**
   * Called anew for each message, because the call itself may first open the goals file;
   * registering alone reads nothing.
   */
  runner(): GoalRunner;
  sessions: Pick<Sessions, "getSession">;
  start(sessionId: string, goal: string, contract?: GoalContract): AgentGoal;
  resume(sessionId: string): AgentGoal;
  update(sessionId: string, patch: GoalPatch): AgentGoal;
  clear(sessionId: string): AgentGoal | null;
  archived(): readonly AgentGoal[];
  proposals(): GoalProposal[];
  respond(proposalId: string, isAccepted: boolean): unknown;
}

/**
 * Limits only the archived goals in the overview; the runner's are all shown.
 */
const MOST_SHOWN = 50;
const newestFirst = (one: GoalOverviewEntry, other: GoalOverviewEntry) => other.goal.updatedAt - one.goal.updatedAt;

export function registerGoalHandlers(messages: PageMessages, parts: HandlerParts): void {
  const { runner, sessions, start, resume, update, clear, archived, proposals, respond } = parts;

  // The session may be gone while its goal is still archived; title and workspace are then
  // undefined.
  function entryOf(goal: AgentGoal, isArchived: boolean): GoalOverviewEntry {
    const { title, workspaceId } = sessions.getSession(goal.sessionId) ?? {};
    return { goal, sessionTitle: title, workspaceId: workspaceId ?? undefined, archived: isArchived };
  }

  messages.handle("agent:goal-start", (_, sessionId, goal, contract) =>
    start(sessionId, readObjective(goal), contract ? readContract(contract) : undefined),
  );
  messages.handle("agent:goal-get", (_, sessionId) => runner().get(sessionId) ?? null);
  messages.handle("agent:goal-list", () => runner().list());
  messages.handle("agent:goal-update", (_, sessionId, patch) => update(sessionId, readGoalPatch(patch)));
  messages.handle("agent:goal-pause", (_, sessionId) => runner().pause(sessionId));
  messages.handle("agent:goal-resume", (_, sessionId) => resume(sessionId));
  messages.handle("agent:goal-stop", (_, sessionId) => runner().stop(sessionId));
  messages.handle("agent:goal-clear", (_, sessionId) => clear(sessionId));

  messages.handle("agent:goal-history", (_, sessionId) => {
    const current = runner().get(sessionId);
    // The archive has the last ended at its end, so it is reversed to follow the current goal
    // newest first.
    const ended = archived().filter((goal) => goal.sessionId === sessionId && goal.id !== current?.id);
    return [...(current ? [current] : []), ...ended.toReversed()];
  });
  messages.handle("agent:goal-overview", () => {
    const goals = runner().list();
    const current = goals.map((goal) => entryOf(goal, false));
    const ended = archived()
      .filter(({ id }) => !goals.some((goal) => goal.id === id))
      .slice(-MOST_SHOWN)
      .map((goal) => entryOf(goal, true));
    // A completed goal can stay with the runner until the next start archives it, so coming from
    // there does not yet make it live.
    const { live, history } = divideGoals(current, ended);
    return { live: live.sort(newestFirst), history: history.sort(newestFirst) };
  });

  messages.handle("agent:goal-proposals", proposals);
  messages.handle("agent:goal-proposal-respond", (_, proposalId, isAccepted) => {
    // Types do not hold for what a page sends: a text such as "false" would count as a yes and
    // start the goal.
    if (typeof isAccepted !== "boolean") throw new Error("无效的回答");
    respond(proposalId, isAccepted);
  });
}
