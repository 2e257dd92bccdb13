/*
 * Models chats as trees of message names, draws random steps that fit the present state, and works
 * out what each step may leave behind. propose picks a chat and lets proposeIn pick what happens
 * in it; outcomes does the same with outcomesIn and puts the changed chat back among the others.
 * Both rely on branchTo, which turns the links to parents into a path from the root. openChats
 * carries the steps out on the store.
 */
import type { Random } from "../../testing/random";
import type { Outcomes, Subject } from "../subject";
import { freshName } from "../texts";
import { openChats } from "./chat-writer";

export interface Chat {
  /** Each message with the one that it hangs under, in the order in which they were written. */
  messages: Record<string, string | null>;
  /** The branch that the user sees. */
  shown: string[];
}

/** By title. */
export type Chats = Record<string, Chat>;

export type ChatStep = { chat: string } & (
  | { kind: "create" | "remove" }
  /** Adds a message to what is shown, or under another one. */
  | { kind: "say"; name: string; under?: string }
  /** Writes another version of a message. */
  | { kind: "edit"; anchor: string; name: string }
  | { kind: "choose"; branch: string[] }
  | { kind: "delete"; name: string }
);

const MOST_CHATS = 4;
/**
 * Compared with >, so a chat of 50 can still grow to 51. From then on only deletions are proposed
 * within it.
 */
const MOST_MESSAGES = 50;

export const chats: Subject<Chats, ChatStep> = {
  name: "chats",
  empty: {},

  propose(state, random) {
    const titles = Object.keys(state);
    if (titles.length === 0 || (titles.length < MOST_CHATS && random.onceIn(10))) {
      return { kind: "create", chat: freshName("chat", random, state) };
    }
    const title = random.pick(titles);
    const chat = state[title]!;
    if (random.onceIn(50)) return { kind: "remove", chat: title };
    // proposeIn returns a bare object, so the cast hides a wrong field from the compiler.
    return { chat: title, ...proposeIn(chat, random) } as ChatStep;
  },

  outcomes(state, step) {
    // A chat that is about to be created is not in the state yet and starts out empty.
    const { [step.chat]: chat = { messages: {}, shown: [] }, ...others } = state;
    if (step.kind === "remove") return { done: others };
    const withChat = (changed: Chat): Chats => ({ ...others, [step.chat]: changed });
    const { done, refused = [] } = outcomesIn(chat, step);
    return { done: withChat(done), refused: refused.map(withChat) };
  },

  open: openChats,
};

function proposeIn(chat: Chat, random: Random): object {
  // The order of the keys is the order of writing, which the slices below use to tell old messages
  // from new ones.
  const names = Object.keys(chat.messages);
  const isFull = names.length > MOST_MESSAGES;
  const newName = (prefix: string) => freshName(prefix, random, chat.messages);
  // Repeating a kind gives it weight: four picks in seven are say.
  const kinds = isFull ? ["delete"] : ["say", "say", "say", "say", "edit", "choose", "delete"];
  const kind = names.length === 0 ? "say" : random.pick(kinds);
  if (kind === "say") {
    return { kind, name: newName("m"), ...(names.length > 0 && random.onceIn(8) && { under: random.pick(names) }) };
  }
  // A full chat loses one of its five oldest messages, along with all that hangs under it.
  // Otherwise the ten newest are chosen from.
  const name = random.pick(isFull ? names.slice(0, 5) : names.slice(-10));
  if (kind === "edit") return { kind, anchor: name, name: newName("edit") };
  return kind === "choose" ? { kind, branch: branchTo(chat.messages, name) } : { kind, name };
}

function outcomesIn(chat: Chat, step: ChatStep): Outcomes<Chat> {
  const { messages, shown } = chat;
  const adding = (name: string, branch: string[]): Outcomes<Chat> => {
    // An empty branch gives null, which marks the message as a root.
    const added = { ...messages, [name]: branch.at(-1) ?? null };
    const done = { ...chat, messages: added, shown: [...branch, name] };
    // The message is there, but not yet shown. The only one is always shown.
    return { done, refused: shown.length === 0 ? [done] : [{ ...chat, messages: added }] };
  };

  switch (step.kind) {
    case "say":
      return adding(step.name, step.under === undefined ? shown : branchTo(messages, step.under));
    case "edit":
      // Leaving out the anchor makes the new version its sibling. With m1 > m2 > m3 and anchor m2,
      // the branch becomes m1, edit4, while m2 and m3 stay in messages. Editing a root adds
      // another root.
      return adding(step.name, branchTo(messages, step.anchor).slice(0, -1));
    case "choose":
      return { done: { ...chat, shown: step.branch } };
    case "delete": {
      // The path to a message includes the message itself, so this takes the deleted one and
      // everything below it.
      const removed = new Set(Object.keys(messages).filter((name) => branchTo(messages, name).includes(step.name)));
      const left = Object.fromEntries(Object.entries(messages).filter(([name]) => !removed.has(name)));
      const root = Object.keys(left).find((name) => left[name] === null);
      const cut = shown.filter((name) => !removed.has(name));
      // When nothing shown survives, the oldest remaining root is shown alone, without its
      // replies. With no messages left, the branch is empty.
      const branch = cut.length === 0 && root ? [root] : cut;
      // First the branch is cut, if anything will be left to show, then the messages go.
      return {
        done: { messages: left, shown: branch },
        refused: [{ ...chat, shown: branch.length > 0 ? branch : shown }],
      };
    }
    // Only create gets here, with the empty chat that outcomes made for it, since remove is
    // answered there.
    default:
      return { done: chat };
  }
}

/**
 * Gives the path from the root down to the message, both included. The loose comparison treats a
 * name that is not in the record like a root, so the result is never empty.
 */
function branchTo(messages: Chat["messages"], name: string): string[] {
  const parent = messages[name];
  return parent == null ? [name] : [...branchTo(messages, parent), name];
}
