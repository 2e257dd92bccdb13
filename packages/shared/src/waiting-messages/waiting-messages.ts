import { messageOf } from "../error-texts";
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

/** A message that has left its composer, until the host has it in another place. */
export interface SentMessage {
  sessionId: string;
  message: AgentMessage;
}

/** What somebody has begun to answer to a request, as the page shows it, and what of it is in their own words. */
export interface BegunAnswer {
  sessionId: string;
  answer: object;
  words: string;
}

/** What waits in one session, the next one first. */
export interface WaitingMessages {
  messages: readonly AgentMessage[];
  /** The messages that are on their way to the agent, and when that began. They stay until it has them. */
  leaving: readonly { id: string; startedAt: number }[];
  /** None follows by itself: the person has stopped the agent, its turn has failed, or the program was started anew. */
  isResting: boolean;
}

/** Somebody else has begun a turn, and it is not over. */
export const isBusyRefusal = (error: unknown): boolean => messageOf(error).startsWith("AGENT_SESSION_BUSY");

/** What a refusal says to the person: in front of it stands a code for programs. */
export const reasonOf = (refusal: string): string => refusal.replace(/^[A-Z_]+: /, "");

export const COMPACT_COMMAND = "/compact";
export const isCompaction = ({ text, attachments }: AgentMessage): boolean =>
  text === COMPACT_COMMAND && attachments.length === 0;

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
