/**
 * The servers through which an agent reaches Riziro's own features: which of them a turn gets, and their tools. A tool
 * is one `AgentTool`, of which each runtime makes its own form. Guidance is in the prompt only when its tools are.
 */
import { knownToolName, type AgentTool } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import type { RunInitiator } from "@riziro/shared/messages";
import { isToolDisabled, type AgentPresetPolicy } from "@riziro/shared/presets";
import { type ToolGroupId } from "@riziro/shared/product-tools";
import type { AgentRuntime } from "@riziro/shared/sessions";

/**
 * A provider remembers what a request has in common with the one before, so tools keep their order whatever changes in
 * the wiring.
 */
const order = [
  "automation",
  "memory-archive",
  "global-memory",
  "collaboration",
  "task-graph",
  "goal",
  "agent-presets",
  "planning",
  "web",
  "browser",
  "agent-preview",
  "visualization",
  "ppt-delivery",
  "agent-image-output",
  "agent-gpt-image",
  "agent-skin",
  "clipboard",
  "windows-shell",
  "mcp",
  "user-mcp",
  "feishu_chat",
  "messenger",
  "plugins",
  "chat-tools",
] as const;
const rankOf = ({ name }: ToolServer): number => order.indexOf(name);

/** A feature adds its own with `runs.addTools`. */
export interface ToolServer {
  name: (typeof order)[number];
  /** By which a preset switches it off. */
  group?: ToolGroupId;
  /** A server gives no tools when the turn lacks what they work on. A tool is defined once, for all runtimes. */
  toolsFor(turn: ToolServerTurn): AgentTool[] | Promise<AgentTool[]>;
  /** Whether what a call has left, by the id that it told, is still there. Without this nobody can tell. */
  isThere?(id: string, sessionId: string): boolean;
}

export interface ToolServerTurn {
  sessionId: string;
  initiator: RunInitiator;
  /** As the person has written it; empty when nobody has. */
  userMessage: string;
  runtime: AgentRuntime;
  cwd: string;
  policy: AgentPresetPolicy;
}

/** A server that fails is left out, and the turn goes on with the others. */
export async function toolsOfTurn(servers: readonly ToolServer[], turn: ToolServerTurn): Promise<AgentTool[]> {
  const { policy } = turn;
  const tools: AgentTool[] = [];
  for (const { name, group, toolsFor } of servers.toSorted((one, other) => rankOf(one) - rankOf(other))) {
    if (group && policy.disabledToolGroups.includes(group)) continue;
    try {
      tools.push(...(await toolsFor(turn)));
    } catch (error) {
      const detail = messageOf(error);
      console.warn(`[Agent 工具] 内置服务器不可用: ${JSON.stringify({ id: name, reason: "injector-failed", detail })}`);
    }
  }
  return tools.filter((tool) => !isToolDisabled(policy, knownToolName(tool)));
}
