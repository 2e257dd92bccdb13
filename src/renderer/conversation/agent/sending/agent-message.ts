import type { ChatAttachment } from "@riziro/shared/conversations";
import { textWithFiles, type AgentMessage } from "@riziro/shared/waiting-messages";
import { draftTrayOf, forgetHeldFile, sessionKeeper, takeEarlierFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";

export const newMessage = (text: string, attachments: readonly ChatAttachment[] = []): AgentMessage => ({
  id: crypto.randomUUID(),
  text,
  attachments,
});

export const agentTrayOf = (sessionId: string) => draftTrayOf(sessionId, sessionKeeper);

/** The text as the agent gets it. Its files are put into the session's folder, and named in front of it. */
export async function buildMessageText(sessionId: string, { text, attachments }: AgentMessage): Promise<string> {
  if (attachments.length === 0) return textWithFiles(text, []);
  await takeEarlierFiles();
  const files = attachments.map(({ filename, localPath }) => ({ filename, localPath }));
  return textWithFiles(text, await desktopAPI.placeFiles(sessionId, files));
}

const warn = (error: unknown) => console.warn("[附件] 删除失败:", error);

/** The message has been sent, and the page needs its files no longer. */
export function releaseFiles({ attachments }: AgentMessage): void {
  for (const { localPath } of attachments) forgetHeldFile(localPath).catch(warn);
}

/** The message has been given up, and the session keeps none of its large files. */
export function takeBackFiles(sessionId: string, { attachments }: AgentMessage): void {
  for (const attachment of attachments) sessionKeeper(sessionId).delete(attachment).catch(warn);
}
