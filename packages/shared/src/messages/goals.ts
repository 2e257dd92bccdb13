import { push, request } from "./row";

export const goalMessages = {
  "agent:goal-start": request<[sessionId: string, goal: string, contract?: unknown]>().as("startGoal"),
  "agent:goal-get": request<[sessionId: string]>().as("getGoal"),
  "agent:goal-update": request<[sessionId: string, patch: unknown]>().as("updateGoal"),
  "agent:goal-history": request<[sessionId: string]>().as("getGoalHistory"),
  "agent:goal-list": request().as("listGoals"),
  "agent:goal-overview": request().as("getGoalOverview"),
  "agent:goal-proposals": request().as("listGoalProposals"),
  "agent:goal-proposal-respond": request<[proposalId: string, accepted: boolean]>().as("respondGoalProposal"),
  "agent:goal-pause": request<[sessionId: string]>().as("pauseGoal"),
  "agent:goal-resume": request<[sessionId: string]>().as("resumeGoal"),
  "agent:goal-stop": request<[sessionId: string]>().as("stopGoal"),
  "agent:goal-clear": request<[sessionId: string]>().as("clearGoal"),
  "agent:goal-event": push<[payload: unknown]>().as("onGoalEvent"),

  "agent:get-graph": request<[sessionId: string]>().as("getGraph"),
  "agent:get-graph-summary": request<[sessionId: string]>().as("composer.agent.getGraphSummary").as("getGraphSummary"),
  "agent:append-graph-event": request<[sessionId: string, event: unknown]>().as("appendGraphEvent"),
  "agent:run-retrospective": request<[sessionId: string]>().as("runRetrospective"),
};
