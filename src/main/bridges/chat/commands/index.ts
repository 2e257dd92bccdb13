/** What people can ask of the computer besides work for an agent. */
import { chatCommands, type ChatCommandName } from "@riziro/shared/bots";
import type { ChatAnswer } from "../answers";
import type { Bot } from "../../bots/bot-store";
import type { Bindings } from "../../bots/bindings";
import type { Desk } from "../../desk";
import type { BridgesPorts } from "../../ports";
import type { Asking, ChatSessions } from "../chat-sessions";
import type { ChatTurns } from "../chat-turns";
import { chooseModel } from "./model";
import { beginSession, listSessions, stopAgent, switchSession } from "./sessions";
import { showStatus } from "./status";
import { switchWorkspace } from "./workspaces";

export interface CommandParts {
  ports: Pick<BridgesPorts, "settings" | "sessions" | "capabilitiesOf" | "runs">;
  bot(): Bot;
  /** Every chat without a session begins there from now on. */
  setDefaultWorkspace(workspaceId: string): void;
  bindings: Bindings;
  chatSessions: ChatSessions;
  turns: ChatTurns;
  /** Sessions have fixed names here. */
  namesSessions: boolean;
  /** What the chat has asked for and what has not begun, and the messages that were waiting behind it. */
  withdraw(chatId: string): { isCalledOff: boolean; waiting: number };
}

/** `words` is what stands behind the command, in one line. */
export type Command = (
  parts: CommandParts & { desk: Desk },
  asking: Asking,
  words: string,
) => ChatAnswer | Promise<ChatAnswer>;

const runs: Record<ChatCommandName, Command> = {
  help: () => ({ kind: "help", commands: chatCommands }),
  new: beginSession,
  list: listSessions,
  stop: stopAgent,
  switch: switchSession,
  workspace: switchWorkspace,
  model: chooseModel,
  now: showStatus,
};

export const isCommand = (text: string) => text.trimStart().startsWith("/");

export async function runCommand(parts: CommandParts, asking: Asking, text: string): Promise<ChatAnswer> {
  const [typed = "", ...rest] = text.trim().split(/\s+/);
  const name = typed.slice(1).toLowerCase();
  const command = chatCommands.find((row) => [row.name, row.short].includes(name));
  if (!command) return `未知命令: ${typed}。输入 /help 查看帮助。`;
  const desk = parts.chatSessions.deskFor(asking.chatId);
  return runs[command.name]({ ...parts, desk }, asking, rest.join(" "));
}

/** By its number in the list that the chat was shown, else the one that is meant. A Core is never asked on a guess. */
export function pick<Entry>(
  { isOnCore }: Desk,
  entries: readonly Entry[],
  wanted: string,
  isMeant: (entry: Entry) => boolean,
): Entry | undefined {
  const byPlace = /^\d+$/.test(wanted) ? entries[Number(wanted) - 1] : undefined;
  if (byPlace) return byPlace;
  const [first, second] = wanted ? entries.filter(isMeant) : [];
  return isOnCore && second ? undefined : first;
}
