/** What people can ask of the computer besides work for an agent. */
import { chatCommands, type ChatCommandName } from "@riziro/shared/bots";
import type { ChatAnswer } from "../answers";
import type { Asking } from "../chat-sessions";
import type { Command, CommandParts } from "./command";
import { chooseModel } from "./model";
import { beginSession, listSessions, stopAgent, switchSession } from "./sessions";
import { showStatus } from "./status";
import { switchWorkspace } from "./workspaces";

export type { CommandParts } from "./command";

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

/** With a Chinese input method the key of "/" writes another sign, and letters can be wide. */
function readCommand(text: string) {
  const [typed = "", ...rest] = text.trim().split(/\s+/);
  // The first character is split off before NFKC, so the signs are compared as typed, while a wide
  // "ＮＥＷ" still becomes "new".
  const [sign, name] = [typed[0], typed.slice(1).normalize("NFKC").toLowerCase()];
  const command = chatCommands.find((row) => [row.name, row.short].includes(name));
  // "、" is also ordinary punctuation, so it counts only before a known name: "、new" is a command,
  // "、你好" stays a message. A slash always makes a command, even with an unknown name, which
  // `runCommand` then answers as unknown.
  const isMeant = sign === "/" || sign === "／" || (sign === "、" && command !== undefined);
  return isMeant ? { typed, command, words: rest.join(" ") } : undefined;
}

export const isCommand = (text: string) => readCommand(text) !== undefined;
export const isStop = (text: string) => readCommand(text)?.command?.name === "stop";

/**
 * The text must have passed `isCommand` first: for other text `readCommand` gives undefined and
 * the destructuring throws. The desk is looked up on each call, so a command works on the one the
 * chat has at that moment.
 */
export async function runCommand(parts: CommandParts, asking: Asking, text: string): Promise<ChatAnswer> {
  const { typed, command, words } = readCommand(text)!;
  if (!command) return `未知命令: ${typed}。输入 /help 查看帮助。`;
  const desk = parts.chatSessions.deskFor(asking.chatId);
  return runs[command.name]({ ...parts, desk }, asking, words);
}
