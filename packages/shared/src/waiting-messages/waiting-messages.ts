import type { ChatAttachment } from "../conversations";
import { mentionedIn, messageOfDraft } from "../quotes";

/** What a person has written for an agent, from the moment it leaves the composer until the host has it. */
export interface AgentMessage {
  /** It becomes the id in the session's log, so that the host knows a message that comes twice. */
  id: string;
  /** As a draft holds it, chips and all. */
  text: string;
  /** What the conversation shows, where the text tells the agent more than the person has written. */
  shownText?: string;
  attachments: readonly ChatAttachment[];
  /** Sessions that the agent is told about, beside those that the text mentions. */
  mentionedSessionIds?: string[];
  /** Folders that the agent is given for this turn alone. */
  additionalDirectories?: string[] | undefined;
}

export interface WaitingMessages {
  messages: readonly AgentMessage[];
  /** The last turns whose ends have let a message go. Many hear of an end, some late, and only one may act. */
  endedTurns?: readonly string[];
  /** Whose change it was last: two that do the same must not both believe that it was theirs. */
  changeId?: string;
}

const TURNS_KEPT = 20;

/** Without the first message, once for each turn that ends. */
export function afterTurn(
  { messages, endedTurns = [] }: WaitingMessages,
  endedTurn: string,
): Partial<WaitingMessages> | undefined {
  // Somebody may be putting a message in at this very moment, and then takes it out themselves.
  if (messages.length === 0 || endedTurns.includes(endedTurn)) return undefined;
  return { messages: messages.slice(1), endedTurns: [...endedTurns, endedTurn].slice(-TURNS_KEPT) };
}

/** What the host is told of a message's mentions, beside the text. */
export function mentionsOf({ text, mentionedSessionIds = [] }: AgentMessage) {
  const listed = (names: string[]) => (names.length > 0 ? names : undefined);
  return {
    mentionedSkills: listed(mentionedIn(text, "skill")),
    mentionedMcpServers: listed(mentionedIn(text, "mcp")),
    mentionedSessionIds: listed([...mentionedSessionIds, ...mentionedIn(text, "session")]),
  };
}

/** The text as the agent gets it: where its files lie stands in front. */
export function textWithFiles(draft: string, files: readonly { filename: string; path: string }[]): string {
  const text = messageOfDraft(draft);
  if (files.length === 0) return text;
  const lines = files.map(({ filename, path }) => `- ${filename}: ${path}`);
  return `<attached_files>\n${lines.join("\n")}\n</attached_files>\n\n${text}`.trimEnd();
}
