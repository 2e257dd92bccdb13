import { push, request } from "./row";
import type { AgentGoal, GoalContract, GoalOverviewEntry, GoalPatch, GoalProposal } from "./types/goal";
import type { RetrospectiveResult, TaskGraph, TaskGraphSummary } from "./types/task-graph";

/** Goals that agents pursue over many turns, and the graph of their tasks. */
export const goalMessages = {
  "agent:goal-start": request<[sessionId: string, goal: string, contract?: GoalContract], AgentGoal>().as("startGoal"),
  "agent:goal-get": request<[sessionId: string], AgentGoal | null>().as("getGoal"),
  "agent:goal-update": request<[sessionId: string, patch: GoalPatch], AgentGoal>().as("updateGoal"),
  "agent:goal-history": request<[sessionId: string], AgentGoal[]>().as("getGoalHistory"),
  "agent:goal-list": request<[], AgentGoal[]>().as("listGoals"),
  "agent:goal-overview": request<[], { live: GoalOverviewEntry[]; history: GoalOverviewEntry[] }>().as(
    "getGoalOverview",
  ),
  "agent:goal-proposals": request<[], GoalProposal[]>().as("listGoalProposals"),
  "agent:goal-proposal-respond": request<[proposalId: string, accepted: boolean], void>().as("respondGoalProposal"),
  "agent:goal-pause": request<[sessionId: string], AgentGoal>().as("pauseGoal"),
  "agent:goal-resume": request<[sessionId: string], AgentGoal>().as("resumeGoal"),
  "agent:goal-stop": request<[sessionId: string], AgentGoal>().as("stopGoal"),
  "agent:goal-clear": request<[sessionId: string], AgentGoal | null>().as("clearGoal"),
  "agent:goal-event": push<[event: { sessionId: string; state: AgentGoal }]>().as("onGoalEvent"),

  "agent:get-graph": request<[sessionId: string], TaskGraph | null>().as("getGraph"),
  "agent:get-graph-summary": request<[sessionId: string], TaskGraphSummary | null>()
    .as("composer.agent.getGraphSummary")
    .as("getGraphSummary"),
  "agent:append-graph-event": request<[sessionId: string, event: unknown]>().as("appendGraphEvent"),
  "agent:run-retrospective": request<[sessionId: string], RetrospectiveResult>().as("runRetrospective"),
};
