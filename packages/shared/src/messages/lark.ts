import { push, request } from "./row";
import type { ConnectionTestResult } from "./types/bot";
import type { LarkCliStatus, LarkLoginEvent, LarkLoginStart, LarkMcpStatus } from "./types/lark";

/** Programs of Feishu's makers that bring agents its documents and calendars. */
export const larkMessages = {
  "lark:get-status": request<[], LarkCliStatus>().as("getLarkCliStatus"),
  "lark:get-mcp-status": request<[], LarkMcpStatus>().as("getLarkMcpStatus"),
  "lark:save-mcp-credentials": request<[input: { appId: string; appSecret: string }], ConnectionTestResult>()
    .as("saveLarkMcpCredentials")
    .changing("lark:get-mcp-status"),
  "lark:enable-mcp-for-workspace": request<[workspaceSlug: string], ConnectionTestResult & { workspaceSlug?: string }>()
    .as("enableLarkMcpForWorkspace")
    .changing("lark:get-mcp-status"),
  "lark:disable-mcp-for-workspace": request<
    [workspaceSlug: string],
    ConnectionTestResult & { workspaceSlug?: string }
  >()
    .as("disableLarkMcpForWorkspace")
    .changing("lark:get-mcp-status"),
  "lark:start-mcp-login": request<[], LarkLoginStart>().as("startLarkMcpLogin"),
  "lark:cancel-mcp-login": request<[], void>().as("cancelLarkMcpLogin"),
  "lark:test-mcp-connection": request<[], ConnectionTestResult>().as("testLarkMcpConnection"),
  "lark:install-cli": request<[], ConnectionTestResult>().as("installLarkCli").changing("lark:get-status"),
  "lark:start-login": request<[], LarkLoginStart>().as("startLarkLogin"),
  "lark:cancel-login": request<[], void>().as("cancelLarkLogin"),
  "lark:mcp-login-event": push<[event: LarkLoginEvent]>().as("onLarkMcpLoginEvent"),
  "lark:login-event": push<[event: LarkLoginEvent]>().as("onLarkLoginEvent"),
};
