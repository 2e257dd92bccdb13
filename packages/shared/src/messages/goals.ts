import { push, request } from "./row";
import type { AgentGoal, GoalContract, GoalOverviewEntry, GoalPatch, GoalProposal } from "./types/goal";
import type { RetrospectiveResult, TaskGraph, TaskGraphSummary } from "./types/task-graph";

/** Goals that agents pursue over many turns, and the graph of their tasks. */
export const goalMessages = {
  "agent:goal-start": request<[sessionId: string, goal: string, contract?: GoalContract], AgentGoal>()
    .servedByCore("session", undefined, { about: "session" })
    .as("startGoal"),
  "agent:goal-get": request<[sessionId: string], AgentGoal | null>().servedByCore("session").as("getGoal"),
  "agent:goal-update": request<[sessionId: string, patch: GoalPatch], AgentGoal>()
    .servedByCore("session", undefined, { about: "session" })
    .as("updateGoal"),
  "agent:goal-history": request<[sessionId: string], AgentGoal[]>().servedByCore("session").as("getGoalHistory"),
  "agent:goal-list": request<[], AgentGoal[]>().servedByCore("session").as("listGoals"),
  "agent:goal-overview": request<[], { live: GoalOverviewEntry[]; history: GoalOverviewEntry[] }>()
    .servedByCore("session")
    .as("getGoalOverview"),
  "agent:goal-proposals": request<[], GoalProposal[]>().servedByCore("session").as("listGoalProposals"),
  "agent:goal-proposal-respond": request<[proposalId: string, accepted: boolean], void>()
    .servedByCore("session")
    .as("respondGoalProposal"),
  "agent:goal-pause": request<[sessionId: string], AgentGoal>().servedByCore("session").as("pauseGoal"),
  "agent:goal-resume": request<[sessionId: string], AgentGoal>().servedByCore("session").as("resumeGoal"),
  "agent:goal-stop": request<[sessionId: string], AgentGoal>().servedByCore("session").as("stopGoal"),
  "agent:goal-clear": request<[sessionId: string], AgentGoal | null>().servedByCore("session").as("clearGoal"),
  "agent:goal-event": push<[event: { sessionId: string; state: AgentGoal }]>()
    .servedByCore("session")
    .as("onGoalEvent"),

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
