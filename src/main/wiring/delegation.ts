/*
 * Puts together what agents need to hand work to each other: the delegations, the task graphs and
 * the reminders of plans. One graphs object serves the page's handlers, the agents' tools and the
 * run companions, so they work on the same state. Goals are built from the result of this
 * function, so they cannot be passed in; the caller closes the circle by handing them to the
 * returned connectGoals. Forks and rewritten histories reach the graphs through the session data
 * registered here.
 */
import { totalmem } from "node:os";
import { createLate } from "@riziro/storage/work";
import { isPursued } from "@riziro/shared/goals";
import { createDelegations } from "../agents/delegation";
import { createTaskGraphs } from "../agents/task-graphs";
import { createTaskGraphTools } from "../agents/task-graphs/agent-tools";
import { createCallFollower } from "../agents/task-graphs/follow-calls";
import { registerTaskGraphHandlers } from "../agents/task-graphs/handlers";
import { createPlanReminders } from "../agents/task-graphs/reminders";
import type { Goals } from "../plans/goals";
import type { Areas } from "./areas";

/** Work that agents share, and the graph in which the person sees who does what. */
export function wireDelegation(areas: Areas) {
  const { desktop, services, sessions, agentSetup, runs, approvals } = areas;
  const graphs = createTaskGraphs(sessions, (id) => runs.emitEvent(id, { type: "task_graph_changed" }));
  const goals = createLate<Pick<Goals, "get">>("delegation, goals");
  const delegations = createDelegations({
    sessions,
    graphs,
    memory: Math.min(totalmem(), process.constrainedMemory() || Infinity),
    presets: agentSetup.presets,
    runs,
    findChannel: (id) => services.channels.store.find(id),
    whyUnreachable: services.channels.whyUnreachable,
    answerAsParent: approvals.answerAsParent,
    // True only for a session that has a goal which is still pursued; a session without a goal
    // gives false.
    pursuesGoal(id) {
      try {
        const goal = goals.get().get(id);
        return goal !== undefined && isPursued(goal);
      } catch {
        return false; // child sessions report also while the goals cannot be read
      }
    },
  });
  const reminders = createPlanReminders(graphs);
  const isKnown = (sessionId: string) => sessions.getSession(sessionId) !== undefined;
  registerTaskGraphHandlers(desktop.messages, graphs, isKnown, reminders.changed);
  // The graph's file lies beside the session's log, and goes with it.
  sessions.addSessionData({
    kind: "任务图",
    onMove: "stays",
    onFork: ({ sourceSessionId, newSessionId, cutAt }) => graphs.fork(sourceSessionId, newSessionId, cutAt),
    comesFrom: {
      turns: "noted with them",
      async follow({ sessionId, conversation }) {
        // Without a conversation there is no cutAt to follow, so the graph and the reminders stay
        // as they are.
        if (!conversation) return;
        await graphs.followHistory(sessionId, conversation.cutAt);
        // Told only once the graph has followed the history, so that the reminders do not start
        // from the state before it.
        reminders.changed(sessionId);
      },
    },
  });
  approvals.follow(delegations.hearRequest);
  runs.addCompanion(delegations.companion);
  runs.addCompanion(createCallFollower(graphs, delegations.isSharing));
  runs.addCompanion(reminders.companion);
  runs.addTools(
    { name: "collaboration", group: "collaboration", toolsFor: delegations.toolsFor },
    {
      name: "task-graph",
      group: "task-graph",
      toolsFor: ({ sessionId }) => createTaskGraphTools(sessionId, graphs, delegations.isSharing),
    },
  );
  return { ...delegations, graphs, connectGoals: goals.connect };
}
