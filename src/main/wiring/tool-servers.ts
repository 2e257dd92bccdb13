import type { ToolServers } from "../agent-setup/tool-servers";
import { createClipboardTool } from "../agent-setup/tool-servers/clipboard";
import { createPptTools } from "../agent-setup/tool-servers/ppt-delivery";
import { createWebTools } from "../agent-setup/tool-servers/web";
import type { AgentSetupArea } from "./agent-setup";
import type { AutomationsArea } from "./automations";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { FilesArea } from "./files";
import type { GoalsArea } from "./goals";
import type { InspectionArea } from "./inspection";
import type { PlanningArea } from "./planning";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

interface AreasBelow {
  shell: ShellArea;
  services: Services;
  chat: ChatArea;
  files: FilesArea;
  sessions: SessionsArea;
  agentSetup: AgentSetupArea;
  automations: AutomationsArea;
  planning: PlanningArea;
  goals: GoalsArea;
  inspection: InspectionArea;
}

/** The features that offer agents tools, a row each. */
export function wireToolServers(
  { desktop }: Base,
  {
    shell,
    services,
    chat,
    files,
    sessions,
    agentSetup: { memory, presets },
    automations,
    planning,
    goals,
    inspection,
  }: AreasBelow,
): ToolServers {
  return {
    "agent-presets": presets.toolsFor,
    "memory-archive": ({ sessionId }) => {
      const { workspaceId } = sessions.getSession(sessionId) ?? {};
      const workspace = sessions.listWorkspaces().find(({ id }) => id === workspaceId);
      return workspace ? memory.workspaceTools(workspace.slug) : [];
    },
    "global-memory": memory.globalTools,
    // The Claude runtime brings its own.
    web: ({ runtime }) => (runtime === "pi" && chat.searchAccount().apiKey ? createWebTools(chat.webSearch) : []),
    "agent-preview": inspection.toolsFor,
    "ppt-delivery": (turn) => (turn.policy.pptCapabilityActive ? createPptTools(services.documents, turn) : []),
    "agent-skin": (turn) => [shell.skins.toolFor((path) => files.readPicture(path, turn))],
    automation: automations.toolsFor,
    planning: planning.toolsFor,
    goal: goals.toolsFor,
    clipboard: () => [createClipboardTool(desktop)],
  };
}
