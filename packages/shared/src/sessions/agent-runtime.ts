/** The engine that runs a session's turns. */
export type AgentRuntime = "claude" | "pi";

/** Records from before there was a choice name no engine and run with "pi"; any other name means "claude". */
export function normalizeAgentRuntime(value: unknown): AgentRuntime {
  return value === undefined || value === null || value === "" || value === "pi" ? "pi" : "claude";
}
