/**
 * What drives the engines of `AGENT_RUNTIMES`, which says what each can. None loads anything of the folder in which it
 * works: what counts of that is in the prompt.
 */
import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import { withCallableParameters } from "@riziro/agent-core/foreign-tools";
import { createPiAdapter, type PiPorts } from "@riziro/agent-provider-pi";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { createClaudeAdapter } from "./claude/adapter";

export const createRuntimes = (ports: PiPorts): Record<AgentRuntime, AgentRuntimeAdapter> => ({
  claude: withCallableParameters(createClaudeAdapter(ports)),
  pi: withCallableParameters(createPiAdapter(ports)),
});
