// What a window knows of agents: workspaces, sessions, and of each session its run, its messages and what it asks.

export { answerRequest } from "./answer-request";
export { noteAsking } from "./asked-from";
export { agentDefaultsAtom } from "./agent-defaults";
export { capabilitiesAtom } from "./capabilities";
export * from "./children";
export { useCommandOutput } from "./command-outputs";
export * from "./composer-chips";
export { useHasContextUsage } from "./context-usage";
export {
  hydrateMessage,
  loadEarlier,
  refreshHistory,
  reloadHistories,
  useAgentHistory,
  wholeMessageOf,
  wholeTextsOf,
} from "./history";
export { moveMentions } from "./move-mentions";
export * from "./run-commands";
export * from "./run-status";
export * from "./session-list";
export { loadSkills, useSkillNames } from "./skill-names";
export { GlobalAgentListeners } from "./agent-listeners";
export { setUnread } from "./unread";
export { agentStateOf, restingStatusOf, workingSessionsAtom } from "./session-state";
export type { SessionStatus } from "./session-state";
export type { AgentRetryState, AgentStreamingState } from "./stream-state";
export * from "./workspaces";
export * from "./projects";
export * from "./task-output";
