/**
 * From which people reach their agents, in the order of the settings. What each adds stands in a table of the host and
 * one of the settings.
 */
export const messagingPlatforms = { feishu: "飞书", wechat: "微信", dingtalk: "钉钉" } as const;
export type MessagingPlatform = keyof typeof messagingPlatforms;
export const messagingPlatformIds = Object.keys(messagingPlatforms) as MessagingPlatform[];

export type ChatCommandName = "help" | "new" | "list" | "stop" | "switch" | "workspace" | "model" | "now";

export interface ChatCommand {
  name: ChatCommandName;
  short?: string;
  purpose: string;
}

/** What people can ask of the computer in the chat of a bot, besides work for an agent. */
export const chatCommands: readonly ChatCommand[] = [
  { name: "help", short: "h", purpose: "显示帮助" },
  { name: "new", short: "n", purpose: "创建新 Agent 会话" },
  { name: "list", short: "ls", purpose: "列出所有会话" },
  { name: "stop", short: "s", purpose: "停止当前 Agent" },
  { name: "switch", short: "sw", purpose: "切换到已有会话（序号）" },
  { name: "workspace", short: "ws", purpose: "设置默认工作区" },
  { name: "model", short: "m", purpose: "查看或切换渠道 / 模型" },
  { name: "now", purpose: "查看当前状态（工作区、会话、模型、MCP、Skills）" },
];

export const WITHOUT_COMMAND = "直接发送文本会自动创建新会话或发送到当前绑定的会话。";
