import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { createMcpServers } from "../mcp-servers";
import type { AgentSetupArea } from "./agent-setup";
import type { Base } from "./base";
import type { EnvironmentArea } from "./environment";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";

export type McpServersArea = ReturnType<typeof wireMcpServers>;

/** The folder of their login shell's snapshot, as each session has one. */
const SNAPSHOT = "mcp-servers";

interface AreasBelow {
  services: Services;
  environment: EnvironmentArea;
  sessions: SessionsArea;
  agentSetup: AgentSetupArea;
}

/** The person's own servers of agent tools. */
export function wireMcpServers({ layout, desktop }: Base, { services, environment, sessions, agentSetup }: AreasBelow) {
  const { channels } = services;
  // Servers outlive sessions, so what the person has installed since the last start is looked for.
  const forgetSnapshot = rm(join(layout.shellSnapshotsDir, SNAPSHOT), { recursive: true, force: true }).catch(() => {});

  const servers = createMcpServers({
    globalDefinitionsPath: layout.globalMcpServersPath,
    homeDir: homedir(),
    sessions,
    storageOf: sessions.storageOf,
    capabilitiesChanged: () => desktop.messages.sendToAll("agent:capabilities-changed"),
    processes: environment.processes,
    async programEnvironment() {
      await forgetSnapshot;
      const proxyUrl = await channels.proxyAddress();
      const place = { sessionId: SNAPSHOT, cwd: homedir(), runtime: "pi", proxyUrl } as const;
      return { ...process.env, ...(await environment.executionEnv(place)).env };
    },
    http: channels.http,
  });
  servers.registerHandlers(desktop.messages);
  desktop.messages.handle("agent:get-capabilities", async (_, slug) => ({
    skills: await agentSetup.skills.listWorkspaceSkills(slug),
    mcpServers: servers.serversIn(slug),
  }));
  return { ...servers, close: servers.dispose };
}
