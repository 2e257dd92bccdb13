/** What the tests of all messaging platforms begin with. */
import type { AgentRuntime } from "@riziro/shared/sessions";
import { pngOf } from "../../../tools/sample-files/png";
import { startAgentHost, type AgentHost, type AgentHostOptions } from "./test-agent-host";

/** Where a Core runs the sessions, chats are told some things in other words. */
export const onDeskOrCore = <Said>(desktop: Said, core: Said): Said => (process.env.ON_CORE ? core : desktop);

export const PICTURE = pngOf([90, 160, 220], 1, 1);

/** Bots work in its project, with its channel. */
export async function startBotHost(runtime: AgentRuntime, options: AgentHostOptions = {}): Promise<AgentHost> {
  const host = await startAgentHost(runtime, { project: true, ...options });
  await host.page.call("settings:update", {
    agentChannelId: host.channelId,
    agentRuntime: runtime,
    botWorkspaceId: host.workspace.id,
    turnSuggestionsEnabled: false,
  });
  return host;
}
