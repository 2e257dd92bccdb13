/** The engine that runs a session's turns. */
export type AgentRuntime = "claude" | "pi";

/** For whoever names none, as records from before there was a choice. */
const DEFAULT_AGENT_RUNTIME: AgentRuntime = "pi";

/** Any name that is not known means "claude". */
export function normalizeAgentRuntime(value: unknown): AgentRuntime {
  if (value === undefined || value === null || value === "") return DEFAULT_AGENT_RUNTIME;
  return value === "pi" ? "pi" : "claude";
}

export function agentRuntimeLabel(runtime: AgentRuntime): string {
  return runtime === "pi" ? "Pi" : "Claude";
}
