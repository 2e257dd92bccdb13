/**
 * The servers that a person connects their agents to: what is configured, what runs, and the tools that come of it. The
 * host connects them, for all runtimes, and no library gets their keys.
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { isMcpServerAllowed } from "@riziro/shared/presets";
import type { AgentWorkspace, WorkspaceCapabilities } from "@riziro/shared/messages";
import type { ToolServer, ToolServerTurn } from "../agent-setup";
import type { TurnCompanion } from "../runs";
import type { Sessions } from "../../workplace/sessions";
import { createMcpConnections } from "./connections";
import type { ConnectionPorts } from "./connections/open-connection";
import { registerMcpHandlers } from "./handlers";
import { createMcpSettings, type McpSettings, type SettingsPorts } from "./settings";
import { createConnectionTools } from "./tools/connection-tools";
import { toolsOfServers } from "./tools/server-tools";

interface McpServersPorts extends ConnectionPorts, SettingsPorts {
  sessions: SettingsPorts["sessions"] & Pick<Sessions, "getSession" | "getWorkspace" | "onWorkspaceDeleted">;
}

export interface McpServers {
  toolServers: readonly ToolServer[];
  /** Keeps the connections of a workspace open as long as one of its turns runs. */
  companion: TurnCompanion;
  /**
   * What a workspace has, for lists such as those of mentions: one that waits for approval counts as switched off.
   * Throws when its file cannot be read.
   */
  serversIn(workspaceSlug: string): WorkspaceCapabilities["mcpServers"];
  /** For who looks after a server of its own in a workspace. */
  show: McpSettings["show"];
  save: McpSettings["save"];
  registerHandlers(messages: PageMessages): void;
  /** What comes from another computer, for one workspace and for all. */
  merge: McpSettings["merge"];
  mergeGlobal: McpSettings["mergeGlobal"];
  /** Resolves when none of the servers that we have started is left. */
  dispose(): Promise<void>;
}

interface RunningTurn {
  /** Absent until it has connections. */
  release?: () => void;
}

export function createMcpServers(ports: McpServersPorts): McpServers {
  const connections = createMcpConnections(ports);
  const settings = createMcpSettings(ports, connections);
  const turns = new Map<string, RunningTurn>();
  ports.sessions.onWorkspaceDeleted(({ slug }) => connections.closeWorkspace(slug));

  function workspaceOf({ sessionId }: ToolServerTurn): AgentWorkspace | undefined {
    const { workspaceId } = ports.sessions.getSession(sessionId) ?? {};
    return workspaceId ? ports.sessions.getWorkspace(workspaceId) : undefined;
  }

  async function userTools(turn: ToolServerTurn): Promise<AgentTool[]> {
    const workspace = workspaceOf(turn);
    if (!workspace) return [];
    // Before the turn holds on to the connections: what has changed since the last one starts anew.
    const servers = settings.reconcile(workspace);
    const running = turns.get(turn.sessionId);
    if (running) running.release ??= connections.beginRun(workspace.slug);
    return toolsOfServers(servers, turn.policy, connections);
  }

  function connectionTools(turn: ToolServerTurn): AgentTool[] {
    const workspace = workspaceOf(turn);
    if (!workspace) return [];
    const servers = settings.listFor(workspace).filter(({ name }) => isMcpServerAllowed(turn.policy, name));
    // Without a server there is nothing to look after.
    return servers.length > 0 ? createConnectionTools({ workspaceSlug: workspace.slug, servers, connections }) : [];
  }

  return {
    toolServers: [
      { name: "mcp", group: "mcp", toolsFor: connectionTools },
      // All of the person's own servers, each under its own name.
      { name: "user-mcp", toolsFor: userTools },
    ],
    companion: {
      name: "MCP 连接",
      begin({ session }) {
        const turn: RunningTurn = {};
        turns.set(session.id, turn);
        return {
          end() {
            if (turns.get(session.id) === turn) turns.delete(session.id);
            turn.release?.();
          },
        };
      },
    },
    serversIn: (slug) =>
      settings
        .listFor(settings.workspaceBySlug(slug))
        .map(({ name, entry: { type }, isUsable }) => ({ name, type, enabled: isUsable })),
    registerHandlers: (messages) => registerMcpHandlers(messages, settings, connections, ports),
    show: settings.show,
    save: settings.save,
    merge: settings.merge,
    mergeGlobal: settings.mergeGlobal,
    dispose: connections.dispose,
  };
}
