/*
 * Ties the messages of a page to the settings and the connections. Most are passed straight on;
 * only the test of a server has steps of its own, from looking up the entry to storing the result.
 * An entry that breaks the rules or awaits approval is answered with `success: false` instead of
 * an error.
 */
import type { PageMessages } from "@riziro/desktop";
import { assertServerEntry } from "./config/entry-rules";
import type { McpConnections } from "./connections";
import type { ConnectionPorts } from "./connections/open-connection";
import type { McpSettings, SettingsPorts } from "./settings";
import { testMcpServerConnection } from "./test-server";

export function registerMcpHandlers(
  messages: PageMessages,
  settings: McpSettings,
  connections: McpConnections,
  ports: ConnectionPorts & Pick<SettingsPorts, "homeDir">,
): void {
  messages.handle("agent:get-mcp-config", (_, slug) => settings.show(slug));
  messages.handle("agent:save-mcp-config", (_, slug, config, seen) => settings.save(slug, config, seen));
  messages.handle("agent:list-global-mcp", () => settings.listGlobal());
  messages.handle("agent:list-workspace-global-mcp", (_, slug) => settings.listGlobalFor(slug));
  messages.handle("agent:save-global-mcp", (_, definition, mode, seen) => settings.saveGlobal(definition, mode, seen));
  messages.handle("agent:delete-global-mcp", (_, name) => settings.removeGlobal(name));

  messages.handle("agent:test-mcp-server", async (_, name, given, slug) => {
    // The check, the approval and the test all get the entry without these two marks.
    const { lastTestResult: __, isBuiltin: ___, ...entry } = settings.entryToTest(name, given, slug);
    try {
      assertServerEntry(entry);
    } catch (error) {
      return { success: false, message: (error as Error).message, reason: "unknown" as const };
    }
    // Has to come before the test, so that nothing unapproved is tried.
    if (slug && settings.awaitsApproval(slug, name, entry)) {
      const message = "这个服务器来自项目，还没有得到你的确认。请先查看项目的请求";
      return { success: false, message, reason: "unknown" as const };
    }
    const result = await testMcpServerConnection(entry, slug ? settings.rootOf(slug) : ports.homeDir, ports);
    if (slug) settings.saveTestResult(slug, name, entry, result);
    // A failed test leaves remembered failures alone. Unlike the stored result, this also happens
    // without a workspace.
    if (result.success) connections.forgetFailures(name, slug);
    return result;
  });
  messages.handle("agent:restart-mcp-server", (_, name, slug) => connections.restart(name, slug));
  messages.handle("agent:get-mcp-connection-status", () => connections.snapshots());
}
