import type { ChatAttachment } from "@riziro/shared/conversations";
import { draftOfMessage } from "@riziro/shared/quotes";
import { textWithFiles, type AgentMessage } from "@riziro/shared/waiting-messages";
import { draftTrayOf, entryOf, forgetHeldFile, sessionKeeper, takeEarlierFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { agentDraftsAtom } from "../../../state/agents";
import { draftAtomOf, putBack } from "../../composer/draft";

export const newMessage = (text: string, attachments: readonly ChatAttachment[] = []): AgentMessage => ({
  id: crypto.randomUUID(),
  text,
  attachments,
});

export const agentTrayOf = (sessionId: string) => draftTrayOf(sessionId, sessionKeeper);

const returned = new WeakSet<AgentMessage>();

/** Once: a window that was about to close may have done so already. */
export function returnToComposer(store: Store, sessionId: string, message: AgentMessage): void {
  if (returned.has(message)) return;
  returned.add(message);
  putBack(store, draftAtomOf(agentDraftsAtom, sessionId), draftOfMessage(message.text));
  agentTrayOf(sessionId).update((entries) => [...message.attachments.map(entryOf), ...entries]);
}

/**
 * Waits for a message's files. Until they are there only this page has the message: a window that closes puts it back into
 * the draft, which outlasts it, and the answer is undefined.
 */
export async function whileHeldHere<Answer>(
  store: Store,
  sessionId: string,
  message: AgentMessage,
  files: Promise<Answer>,
): Promise<Answer | undefined> {
  const putBackInTime = () => returnToComposer(store, sessionId, message);
  window.addEventListener("riziro:closing", putBackInTime);
  try {
    const answer = await files;
    return returned.has(message) ? undefined : answer;
  } finally {
    window.removeEventListener("riziro:closing", putBackInTime);
  }
}

/** The text as the agent gets it. The message's files are put into the session's folder, and named in front of it. */
export async function buildMessageText(
  store: Store,
  sessionId: string,
  message: AgentMessage,
  text = message.text,
): Promise<string> {
  if (message.attachments.length === 0) return textWithFiles(text, []);
  const files = message.attachments.map(({ filename, localPath }) => ({ filename, localPath }));
  const placing = takeEarlierFiles().then(() => desktopAPI.placeFiles(sessionId, files));
  const placed = await whileHeldHere(store, sessionId, message, placing);
  if (!placed) throw new Error("窗口正要关闭，它回到了输入框里");
  return textWithFiles(text, placed);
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
