import type { ChatAttachment } from "@riziro/shared/conversations";
import { isHeld, textWithFiles, type AgentMessage } from "@riziro/shared/waiting-messages";
import { draftTrayOf, forgetHeldFile, readHeldFile, sessionKeeper } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";

export const newMessage = (text: string, attachments: readonly ChatAttachment[] = []): AgentMessage => ({
  id: crypto.randomUUID(),
  text,
  attachments,
});

export const agentTrayOf = (sessionId: string) => draftTrayOf(sessionId, sessionKeeper);

/** Files that lie in a session's folder already: a second try saves no second copy. */
const savedFiles = new Map<string, { filename: string; path: string }>();

/** The text as the agent gets it. Its files are put into the session's folder, and named in front of it. */
export async function buildMessageText(sessionId: string, { text, attachments }: AgentMessage): Promise<string> {
  for (const { localPath, filename } of attachments) {
    // A large file may have been detached meanwhile, or be gone.
    if (!isHeld(localPath)) await desktopAPI.attachFile({ sessionId, filePath: localPath });
    if (!isHeld(localPath) || savedFiles.has(localPath)) continue;
    const files = [{ filename, data: await readHeldFile(localPath) }];
    const [saved] = await desktopAPI.saveFilesToAgentSession({ sessionId, files });
    if (!saved) throw new Error(`附件「${filename}」保存失败，请重试`);
    savedFiles.set(localPath, { filename: saved.filename, path: saved.targetPath });
  }
  return textWithFiles(
    text,
    attachments.map(({ localPath, filename }) => savedFiles.get(localPath) ?? { filename, path: localPath }),
  );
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
