/** The servers through which an agent reaches Riziro's own features: which of them a turn gets, and their tools. */
import { knownToolName, type AgentTool } from "@riziro/agent-core/contract";
import type { RunInitiator } from "@riziro/shared/messages";
import { isToolDisabled, type AgentPresetPolicy } from "@riziro/shared/presets";
import type { AgentRuntime } from "@riziro/shared/sessions";

/** In the order in which the model meets them, each with the group by which a preset switches it off. */
const groupsOfServers = {
  automation: "automation",
  "memory-archive": "memory",
  "global-memory": "memory",
  collaboration: "collaboration",
  "task-graph": "task-graph",
  goal: undefined,
  "agent-presets": undefined,
  planning: "automation",
  web: "web",
  browser: "browser",
  "agent-preview": "preview",
  visualization: "preview",
  "ppt-delivery": "ppt-materials",
  "agent-image-output": "image",
  "agent-gpt-image": "image",
  "agent-skin": "image",
  clipboard: "clipboard",
  mcp: "mcp",
  /** All of the person's own servers, each under its own name. */
  "user-mcp": undefined,
} as const;

export type ToolServerId = keyof typeof groupsOfServers;

export interface ToolServerTurn {
  sessionId: string;
  initiator: RunInitiator;
  /** As the person has written it; empty when nobody has. */
  userMessage: string;
  runtime: AgentRuntime;
  cwd: string;
  policy: AgentPresetPolicy;
  isLight: boolean;
}

/** A feature adds its row. It gives no tools when the turn lacks what they work on. */
export type ToolServers = Partial<Record<ToolServerId, (turn: ToolServerTurn) => AgentTool[] | Promise<AgentTool[]>>>;

export interface PlannedToolServer {
  id: ToolServerId;
  reason: "enabled" | "prompt-mode-light" | "tool-group-disabled";
}

/** A tool is defined once for both runtimes, so the runtime has no say here. */
export function planBuiltinMcpServers({ policy, isLight }: ToolServerTurn): PlannedToolServer[] {
  return Object.entries(groupsOfServers).map(([id, group]) => {
    const isOff = group !== undefined && policy.disabledToolGroups.includes(group);
    return {
      id: id as ToolServerId,
      reason: isLight ? "prompt-mode-light" : isOff ? "tool-group-disabled" : "enabled",
    };
  });
}

/** A server that fails is left out, and the turn goes on with the others. */
export async function toolsOfTurn(servers: ToolServers, turn: ToolServerTurn): Promise<AgentTool[]> {
  const tools: AgentTool[] = [];
  for (const { id, reason } of planBuiltinMcpServers(turn)) {
    try {
      if (reason === "enabled") tools.push(...((await servers[id]?.(turn)) ?? []));
    } catch (error) {
      const detail = error instanceof Error ? error.message : String(error);
      console.warn(`[Agent 工具] 内置服务器不可用: ${JSON.stringify({ id, reason: "injector-failed", detail })}`);
    }
  }
  return tools.filter((tool) => !isToolDisabled(turn.policy, knownToolName(tool)));
}
