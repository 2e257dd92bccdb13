/*
 * Offers each group of tools to the runs as a function that is asked per turn, so that the
 * session, its runtime, its policy and who began the turn decide what an agent gets. Some groups
 * also carry isThere beside that function. Two tools act only when a person began the turn: for
 * other turns they are still listed, but their run is replaced by one that rejects.
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { RunInitiator } from "@riziro/shared/messages";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import { createClipboardTool } from "../agents/agent-setup/tool-servers/clipboard";
import { createPptTools } from "../agents/agent-setup/tool-servers/ppt-delivery";
import { createWebTools } from "../agents/agent-setup/tool-servers/web";
import { createWindowsShellTool, findShellInstaller } from "../workplace/installers/windows-shell-tool";
import type { Areas } from "./areas";

/** Tools for what is there without agents too. */
export function wireToolServers({
  desktop,
  shell,
  services,
  chat,
  files,
  sessions,
  agentSetup,
  runs,
  environment,
}: Areas): void {
  const { memory, presets } = agentSetup;
  runs.addTools(
    { name: "agent-presets", toolsFor: presets.toolsFor, isThere: presets.isThere },
    {
      name: "memory-archive",
      group: "memory",
      // The workspace is looked up per turn, so a session that was moved gets the archive of its
      // present one. An unknown session, or one without a workspace, gets no archive tools.
      toolsFor({ sessionId }) {
        const { workspaceId } = sessions.getSession(sessionId) ?? {};
        const workspace = sessions.listWorkspaces().find(({ id }) => id === workspaceId);
        return workspace ? memory.workspaceTools(workspace.slug) : [];
      },
    },
    { name: "global-memory", group: "memory", toolsFor: memory.globalTools },
    {
      name: "web",
      group: "web",
      toolsFor({ runtime }) {
        const tools = chat.canSearch() ? createWebTools(chat.webSearch) : [];
        // A runtime that reads web pages itself is given the search alone. Without a usable search
        // the list is empty for either kind.
        return AGENT_RUNTIMES[runtime].readsWebPages ? tools.filter(({ name }) => name === "WebSearch") : tools;
      },
    },
    {
      name: "ppt-delivery",
      group: "ppt-materials",
      toolsFor: (turn) => (turn.policy.pptCapabilityActive ? createPptTools(services.documents, turn) : []),
    },
    {
      name: "agent-skin",
      group: "image",
      // The reader is bound to this turn, so the picture is read under what that turn may reach.
      toolsFor: (turn) => [shell.skins.toolFor((path) => files.readPicture(path, turn))],
      isThere: shell.skins.isThere,
    },
    {
      name: "windows-shell",
      async toolsFor({ sessionId, initiator }) {
        // Other platforms leave before the runtime status is asked for or refreshed.
        if (process.platform !== "win32") return [];
        // A shell may have been installed since Riziro looked last.
        const known = environment.getRuntimeStatus()?.shell;
        const shell = known?.recommended ? known : (await environment.reinitRuntime()).shell;
        // There is nothing to offer when a shell is already recommended, or when no installer is
        // found for this processor. The installer is looked for last, after the cheaper answer.
        if (shell?.recommended || !(await findShellInstaller(environment.installers, process.arch))) return [];
        const tool = createWindowsShellTool({ installers: environment.installers, sessionId, arch: process.arch });
        // Somebody has to click through the installer.
        return [onlyWithPerson(tool, initiator)];
      },
    },
    {
      name: "chat-tools",
      // What it makes waits for the person's switch.
      toolsFor: ({ initiator }) => [onlyWithPerson(chat.toolForAgents(), initiator)],
      isThere: chat.hasTool,
    },
    { name: "clipboard", group: "clipboard", toolsFor: () => [createClipboardTool(desktop)] },
  );
}

/**
 * Such a tool is offered in every turn, so that the tools at the head of a request stay the same whoever has woken the
 * agent.
 */
const onlyWithPerson = (tool: AgentTool, initiator: RunInitiator): AgentTool =>
  initiator === "user"
    ? tool
    : { ...tool, run: () => Promise.reject(new Error("这一轮不是用户发起的，不能使用这个工具")) };
