/*
 * Sets up the person's MCP servers and Lark, which each need the other: Lark shows and saves
 * server entries, and the servers ask Lark for the place it manages. Both start programs with one
 * shared environment, built from the login shell. Global and workspace definitions also join the
 * carried data, so that they can be packed and merged. The capabilities of a workspace are
 * returned for other wiring to use.
 */
import { readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { rootPlaces } from "@riziro/storage/root";
import { eachRecord, withoutServerKeys } from "../application/backup/secrets";
import { createLark } from "../agents/lark";
import { createMcpServers, type McpServers } from "../agents/mcp-servers";
import type { Areas } from "./areas";

/** The folder of their login shell's snapshot, as each session has one. */
const SNAPSHOT = "mcp-servers";

/** The person's own servers of agent tools. */
export function wireMcpServers(areas: Areas) {
  const { layout, desktop, core, quit, services, environment, sessions, agentSetup, runs } = areas;
  const { channels } = services;
  // Servers outlive sessions, so what the person has installed since the last start is looked for.
  const forgetSnapshot = rm(join(layout.shellSnapshotsDir, SNAPSHOT), { recursive: true, force: true }).catch(() => {});

  // Waits until the old snapshot is deleted, as a new one could otherwise be removed or the old
  // one read. The deletion swallows its own failure, so this wait cannot reject. Values of the
  // execution environment replace those of the process with the same name.
  async function programEnvironment() {
    await forgetSnapshot;
    const proxy = await channels.proxyInForce();
    const place = { sessionId: SNAPSHOT, cwd: homedir(), proxy };
    return { ...process.env, ...(await environment.executionEnv(place)).env };
  }
  const lark = createLark({
    configPath: layout.larkMcpConfigPath,
    homeDir: homedir(),
    secrets: areas.secrets,
    windows: desktop.messages,
    programEnvironment,
    listWorkspaces: sessions.listWorkspaces,
    servers: {
      show: core.either(
        async (slug) => servers.show(slug),
        (slug) => core.localCore.ask("agent:get-mcp-config", slug),
      ),
      save: core.either(
        async (...change) => servers.save(...change),
        (...change) => core.localCore.ask("agent:save-mcp-config", ...change),
      ),
    },
  });
  // Lark's callbacks above name this constant before it exists. That works because they read it
  // only when called, so Lark must not call them while it is being created.
  const servers: McpServers = createMcpServers({
    globalDefinitionsPath: layout.globalMcpServersPath,
    homeDir: homedir(),
    sessions,
    storageOf: sessions.storageOf,
    capabilitiesChanged: () => desktop.messages.sendToAll("agent:capabilities-changed"),
    processes: environment.processes,
    programEnvironment,
    managedPlace: lark.placeOfServer,
    http: channels.http,
  });
  servers.registerHandlers(desktop.messages);
  lark.registerHandlers(desktop.messages);
  quit.remoteCleanup.push({ label: "lark", run: lark.stop });
  areas.carried.documents.push({
    place: rootPlaces.globalMcpServersPath,
    // Only the entry of each record is rewritten; its other fields are kept as stored.
    withoutKeys: (stored) => eachRecord(stored, (one) => ({ ...one, entry: withoutServerKeys(one["entry"]) })),
    merge: servers.mergeGlobal,
  });
  areas.carried.workspaceData.push({
    label: "MCP 服务器",
    async merge({ slug }, unpacked, options) {
      // A file that cannot be read counts as undefined, so either may be absent. Broken JSON is
      // not caught here and rejects the merge.
      const read = (name: string): Promise<unknown> =>
        readFile(join(unpacked, "config", name), "utf8").then(JSON.parse, () => undefined);
      return servers.merge(slug, [await read("mcp.json"), await read("mcp.local.json")], options);
    },
  });
  // Skills are awaited first, and the servers are read after that.
  const capabilitiesOf = async (slug: string) => ({
    skills: await agentSetup.skills.listWorkspaceSkills(slug),
    mcpServers: servers.serversIn(slug),
  });
  desktop.messages.handle("agent:get-capabilities", (_, slug) => capabilitiesOf(slug));
  runs.addCompanion(servers.companion);
  runs.addTools(...servers.toolServers);
  quit.remoteCleanup.push({ label: "mcpServers", run: servers.dispose });
  return { capabilitiesOf };
}
