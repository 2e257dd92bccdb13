/** What people can ask of the computer besides work for an agent. */
import type { ChatAnswer } from "../answers";
import type { Bot } from "../../bots/bot-store";
import type { Bindings } from "../../bots/bindings";
import type { BridgesPorts } from "../../ports";
import type { Asking, ChatSessions } from "../chat-sessions";
import type { ChatTurns } from "../chat-turns";
import type { ModelChoice } from "../model-choice";
import { chooseModel } from "./model";
import { beginSession, listSessions, stopAgent, switchSession } from "./sessions";
import { showStatus } from "./status";
import { switchWorkspace } from "./workspaces";

export interface CommandParts {
  ports: Pick<BridgesPorts, "settings" | "sessions" | "capabilitiesOf">;
  bot(): Bot;
  /** Every chat without a session begins there from now on. */
  setDefaultWorkspace(workspaceId: string): void;
  bindings: Bindings;
  chatSessions: ChatSessions;
  turns: ChatTurns;
  models: ModelChoice;
  /** Sessions have fixed names here. */
  namesSessions: boolean;
  /** What the chat has asked for and what has not begun. */
  withdraw(chatId: string): void;
}

/** `words` is what stands behind the command, in one line. */
export type Command = (parts: CommandParts, asking: Asking, words: string) => ChatAnswer | Promise<ChatAnswer>;

export interface CommandRow {
  name: string;
  short?: string;
  purpose: string;
  run: Command;
}

const help: Command = () => ({ kind: "help", commands });

const commands: readonly CommandRow[] = [
  { name: "help", short: "h", purpose: "显示帮助", run: help },
  { name: "new", short: "n", purpose: "创建新 Agent 会话", run: beginSession },
  { name: "list", short: "ls", purpose: "列出所有会话", run: listSessions },
  { name: "stop", short: "s", purpose: "停止当前 Agent", run: stopAgent },
  { name: "switch", short: "sw", purpose: "切换到已有会话（序号）", run: switchSession },
  { name: "workspace", short: "ws", purpose: "设置默认工作区", run: switchWorkspace },
  { name: "model", short: "m", purpose: "查看或切换渠道 / 模型", run: chooseModel },
  { name: "now", purpose: "查看当前状态（工作区、会话、模型、MCP、Skills）", run: showStatus },
];

export const isCommand = (text: string) => text.trimStart().startsWith("/");

export async function runCommand(parts: CommandParts, asking: Asking, text: string): Promise<ChatAnswer> {
  const [typed = "", ...rest] = text.trim().split(/\s+/);
  const name = typed.slice(1).toLowerCase();
  const command = commands.find((row) => row.name === name || (row.short !== undefined && row.short === name));
  if (!command) return `未知命令: ${typed}。输入 /help 查看帮助。`;
  return command.run(parts, asking, rest.join(" "));
}
