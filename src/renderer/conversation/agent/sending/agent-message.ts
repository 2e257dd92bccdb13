import type { ChatAttachment } from "@riziro/shared/conversations";
import { draftOfMessage } from "@riziro/shared/quotes";
import { textWithFiles, type AgentMessage } from "@riziro/shared/waiting-messages";
import { draftTrayOf, entryOf, forgetHeldFile, sessionKeeper, takeEarlierFiles } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import type { Store } from "../../../state";
import { agentDraftsAtom } from "../../../state/agents";
import { draftAtomOf, putBack } from "../../composer/draft";
import { returnOnce, whileHeldHere } from "../../composer/held-here";
import { forgetSent } from "./sent-messages";

export const newMessage = (text: string, attachments: readonly ChatAttachment[] = []): AgentMessage => ({
  id: crypto.randomUUID(),
  text,
  attachments,
});

export const agentTrayOf = (sessionId: string) => draftTrayOf(sessionId, sessionKeeper);

export const returnToComposer = (store: Store, sessionId: string, message: AgentMessage): void =>
  returnOnce(message, () => {
    putBack(store, draftAtomOf(agentDraftsAtom, sessionId), draftOfMessage(message.text));
    agentTrayOf(sessionId).update((entries) => [...message.attachments.map(entryOf), ...entries]);
    forgetSent(message);
  });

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
  const placed = await whileHeldHere(message, () => returnToComposer(store, sessionId, message), placing);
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
