import type { ChatAttachment } from "@riziro/shared/conversations";
import { mentionedIn, messageOfDraft } from "@riziro/shared/quotes";
import { draftTrayOf, forgetHeldFile, isHeld, readHeldFile, sessionKeeper } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";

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

export const newMessage = (text: string, attachments: readonly ChatAttachment[] = []): AgentMessage => ({
  id: crypto.randomUUID(),
  text,
  attachments,
});

/** What the host is told of a message's mentions, beside the text. */
export function mentionsOf({ text, mentionedSessionIds = [] }: AgentMessage) {
  const listed = (names: string[]) => (names.length > 0 ? names : undefined);
  return {
    mentionedSkills: listed(mentionedIn(text, "skill")),
    mentionedMcpServers: listed(mentionedIn(text, "mcp")),
    mentionedSessionIds: listed([...mentionedSessionIds, ...mentionedIn(text, "session")]),
  };
}

export const agentTrayOf = (sessionId: string) => draftTrayOf(sessionId, sessionKeeper);

/** The lines of the block for files that lie in a session's folder already: a second try saves no second copy. */
const savedFiles = new Map<string, string>();

/** The text as the agent gets it. Its files are put into the session's folder, and named in front of it. */
export async function buildMessageText(sessionId: string, { text: draft, attachments }: AgentMessage): Promise<string> {
  const text = messageOfDraft(draft);
  if (attachments.length === 0) return text;
  for (const { localPath, filename } of attachments) {
    // A large file may have been detached meanwhile, or be gone.
    if (!isHeld(localPath)) await desktopAPI.attachFile({ sessionId, filePath: localPath });
    if (!isHeld(localPath) || savedFiles.has(localPath)) continue;
    const files = [{ filename, data: await readHeldFile(localPath) }];
    const [saved] = await desktopAPI.saveFilesToAgentSession({ sessionId, files });
    if (!saved) throw new Error(`附件「${filename}」保存失败，请重试`);
    savedFiles.set(localPath, `- ${saved.filename}: ${saved.targetPath}`);
  }
  const lines = attachments.map(
    ({ localPath, filename }) => savedFiles.get(localPath) ?? `- ${filename}: ${localPath}`,
  );
  return `<attached_files>\n${lines.join("\n")}\n</attached_files>\n\n${text}`.trimEnd();
}

const warn = (error: unknown) => console.warn("[附件] 删除失败:", error);

/** The message has been sent, and the page needs its files no longer. */
export function releaseFiles({ attachments }: AgentMessage): void {
  for (const { localPath } of attachments) {
    savedFiles.delete(localPath);
    forgetHeldFile(localPath).catch(warn);
  }
}

/** The message has been given up, and the session keeps none of its large files. */
export function takeBackFiles(sessionId: string, { attachments }: AgentMessage): void {
  for (const attachment of attachments) {
    savedFiles.delete(attachment.localPath);
    sessionKeeper(sessionId).delete(attachment).catch(warn);
  }
}
