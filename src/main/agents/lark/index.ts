/**
 * Two programs of Feishu's makers that bring agents its documents and calendars: a command-line tool, and a server of
 * agent tools that is switched on by workspace. What they print may hold keys, so pages get it cleaned and short.
 */
import type { PageMessages } from "@riziro/desktop";
import { createLarkCli } from "./cli";
import { createLarkMcp } from "./mcp";
import type { LarkPorts } from "./ports";

export function createLark(ports: LarkPorts) {
  const cli = createLarkCli(ports);
  const mcp = createLarkMcp(ports);
  return {
    /** What the server's process gets beside its entry, which holds no secret. Undefined for every other server. */
    placeOfServer: mcp.placeOfServer,
    stop(): void {
      cli.cancelLogin();
      mcp.cancelLogin();
    },
    registerHandlers(messages: PageMessages): void {
      messages.handle("lark:get-status", cli.status);
      messages.handle("lark:install-cli", cli.install);
      messages.handle("lark:start-login", cli.startLogin);
      messages.handle("lark:cancel-login", cli.cancelLogin);
      messages.handle("lark:get-mcp-status", mcp.status);
      messages.handle("lark:save-mcp-credentials", (_, input) => mcp.saveCredentials(input));
      messages.handle("lark:enable-mcp-for-workspace", (_, slug) => mcp.enable(slug));
      messages.handle("lark:disable-mcp-for-workspace", (_, slug) => mcp.disable(slug));
      messages.handle("lark:start-mcp-login", mcp.startLogin);
      messages.handle("lark:cancel-mcp-login", mcp.cancelLogin);
      messages.handle("lark:test-mcp-connection", mcp.test);
    },
  };
}
