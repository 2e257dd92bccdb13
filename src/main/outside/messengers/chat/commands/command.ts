import { comparableText } from "@riziro/shared/text-search";
import type { Bindings } from "../../bots/bindings";
import type { Bot } from "../../bots/bot-store";
import type { Desk } from "../../desk";
import type { PlatformBot } from "../../platform";
import type { MessengersPorts } from "../../ports";
import type { ChatAnswer } from "../answers";
import type { Asking, ChatSessions } from "../chat-sessions";
import type { ChatTurns } from "../chat-turns";
import type { ShownLists } from "../shown-lists";

export interface CommandParts {
  ports: Pick<MessengersPorts, "settings" | "sessions" | "capabilitiesOf" | "runs">;
  bot(): Bot;
  /** Every chat without a session begins there from now on. */
  setDefaultWorkspace(workspaceId: string): void;
  bindings: Bindings;
  chatSessions: ChatSessions;
  turns: ChatTurns;
  lists: ShownLists;
  /** Cards have no pictures of files and folders. */
  place: Pick<PlatformBot, "draw">;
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

/** Whether somebody who types this means what has that name. */
export const isCalled = (name: string, typed: string): boolean =>
  comparableText(name).text === comparableText(typed).text;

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
