/** What people can ask of the computer besides work for an agent. */
import { chatCommands, type ChatCommandName } from "@riziro/shared/bots";
import type { ChatAnswer } from "../answers";
import type { Bot } from "../../bots/bot-store";
import type { Bindings } from "../../bots/bindings";
import type { Desk } from "../../desk";
import type { MessengersPorts } from "../../ports";
import type { Asking, ChatSessions } from "../chat-sessions";
import type { ChatTurns } from "../chat-turns";
import type { ShownLists } from "../shown-lists";
import { chooseModel } from "./model";
import { beginSession, listSessions, stopAgent, switchSession } from "./sessions";
import { showStatus } from "./status";
import { switchWorkspace } from "./workspaces";

export interface CommandParts {
  ports: Pick<MessengersPorts, "settings" | "sessions" | "capabilitiesOf" | "runs">;
  bot(): Bot;
  /** Every chat without a session begins there from now on. */
  setDefaultWorkspace(workspaceId: string): void;
  bindings: Bindings;
  chatSessions: ChatSessions;
  turns: ChatTurns;
  lists: ShownLists;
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

/** With a Chinese input method the key of "/" writes another sign, and letters can be wide. */
function readCommand(text: string) {
  const [typed = "", ...rest] = text.trim().split(/\s+/);
  const [sign, name] = [typed[0], typed.slice(1).normalize("NFKC").toLowerCase()];
  const command = chatCommands.find((row) => [row.name, row.short].includes(name));
  const isMeant = sign === "/" || sign === "／" || (sign === "、" && command !== undefined);
  return isMeant ? { typed, command, words: rest.join(" ") } : undefined;
}

export const isCommand = (text: string) => readCommand(text) !== undefined;

export async function runCommand(parts: CommandParts, asking: Asking, text: string): Promise<ChatAnswer> {
  const { typed, command, words } = readCommand(text)!;
  if (!command) return `未知命令: ${typed}。输入 /help 查看帮助。`;
  const desk = parts.chatSessions.deskFor(asking.chatId);
  return runs[command.name]({ ...parts, desk }, asking, words);
}

/** By its number in the list, else the one that is meant. A Core is never asked on a guess. */
export function pick<Entry extends { id: string }>(
  { isOnCore }: Desk,
  entries: readonly Entry[],
  written: string,
  isMeant: (entry: Entry) => boolean,
  /** In the order that the chat was shown, when it was. */
  shown: readonly string[] = entries.map(({ id }) => id),
): Entry | undefined {
  const wanted = written.normalize("NFKC");
  const byPlace = /^\d+$/.test(wanted) ? shown[Number(wanted) - 1] : undefined;
  if (byPlace) return entries.find(({ id }) => id === byPlace);
  const [first, second] = wanted ? entries.filter(isMeant) : [];
  return isOnCore && second ? undefined : first;
}
