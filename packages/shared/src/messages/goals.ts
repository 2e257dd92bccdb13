/*
 * Maps the messages about goals and task graphs to rows that say which Core service answers them
 * and what pages call them. Goal rows go to the service "goal", some under a short operation name
 * such as "start", while the graph and retrospective rows go to "session". A page asks for a goal
 * or changes it through requests, and hears of its state through the push "agent:goal-event",
 * which carries the `sessionId` so that a listener can tell whose goal it is.
 */
import { push, request } from "./row";
import type { AgentGoal, GoalContract, GoalOverviewEntry, GoalPatch, GoalProposal } from "./types/goal";
import type { RetrospectiveResult, TaskGraph, TaskGraphSummary } from "./types/task-graph";

/**
 * Shared by the goal rows whose first argument is a `sessionId`. Rows across sessions, such as
 * "agent:goal-list", go without it, and so does "agent:goal-proposal-respond", whose first
 * argument is a proposal's id. `as const` keeps the type at the literal "session"; without it the
 * property would widen to `string`. The rows pass this same object, so a change here reaches them
 * together.
 */
const ofSession = { about: "session" } as const;

/** Goals that agents pursue over many turns, and the graph of their tasks. */
export const goalMessages = {
  "agent:goal-start": request<[sessionId: string, goal: string, contract?: GoalContract], AgentGoal>()
    .servedByCore("goal", "start", ofSession)
    .as("startGoal"),
  "agent:goal-get": request<[sessionId: string], AgentGoal | null>()
    .servedByCore("goal", undefined, ofSession)
    .as("getGoal"),
  "agent:goal-update": request<[sessionId: string, patch: GoalPatch], AgentGoal>()
    .servedByCore("goal", "update", ofSession)
    .as("updateGoal"),
  "agent:goal-history": request<[sessionId: string], AgentGoal[]>()
    .servedByCore("goal", "history", ofSession)
    .as("getGoalHistory"),
  "agent:goal-list": request<[], AgentGoal[]>().servedByCore("goal", "list").as("listGoals"),
  "agent:goal-overview": request<[], { live: GoalOverviewEntry[]; history: GoalOverviewEntry[] }>()
    .servedByCore("goal")
    .as("getGoalOverview"),
  "agent:goal-proposals": request<[], GoalProposal[]>().servedByCore("goal").as("listGoalProposals"),
  "agent:goal-proposal-respond": request<[proposalId: string, accepted: boolean], void>()
    .servedByCore("goal")
    .as("respondGoalProposal"),
  "agent:goal-pause": request<[sessionId: string], AgentGoal>()
    .servedByCore("goal", "pause", ofSession)
    .as("pauseGoal"),
  "agent:goal-resume": request<[sessionId: string], AgentGoal>()
    .servedByCore("goal", "resume", ofSession)
    .as("resumeGoal"),
  "agent:goal-stop": request<[sessionId: string], AgentGoal>().servedByCore("goal", "stop", ofSession).as("stopGoal"),
  "agent:goal-clear": request<[sessionId: string], AgentGoal | null>()
    .servedByCore("goal", "clear", ofSession)
    .as("clearGoal"),
  "agent:goal-event": push<[event: { sessionId: string; state: AgentGoal }]>().servedByCore("goal").as("onGoalEvent"),

  "agent:get-graph": request<[sessionId: string], TaskGraph | null>().servedByCore("session").as("getGraph"),
  "agent:get-graph-summary": request<[sessionId: string], TaskGraphSummary | null>()
    .servedByCore("session")
    .as("getGraphSummary"),
  "agent:append-graph-event": request<[sessionId: string, event: unknown]>()
    .servedByCore("session", undefined, { about: "session" })
    .as("appendGraphEvent"),
  "agent:run-retrospective": request<[sessionId: string], RetrospectiveResult>()
    .servedByCore("session")
    .as("runRetrospective"),
};
