import type { DesktopWindow } from "@riziro/desktop";
import type { SDKMessage } from "@riziro/shared/messages";
import { conversationMarkdown, sessionMarkdown } from "@riziro/shared/transcripts";
import type { SaveMarkdown } from "../../workplace/sessions";
import { askingFor, type AskForWindow } from "./ask-core";
import type { CoreTargets } from "./selection";

/** The file comes to this machine, so the Core is only asked for what is to stand in it. */
export async function exportMarkdownOf(
  sessionId: string,
  window: DesktopWindow,
  targets: CoreTargets,
  save: SaveMarkdown,
): Promise<string | null> {
  const ask = askingFor(targets, window.id);
  const readText = async () => sessionMarkdown(await readWholeMessages(ask, sessionId, Number.MAX_SAFE_INTEGER));
  const session = await ask("agent:get-session-meta", sessionId);
  if (!session) throw new Error("会话不存在或已删除");
  return save(session.title, readText, window);
}

export async function exportConversationOf(
  conversationId: string,
  window: DesktopWindow,
  targets: CoreTargets,
  save: SaveMarkdown,
): Promise<string | null> {
  const ask = askingFor(targets, window.id);
  const conversation = (await ask("chat:list-conversations", true)).find(({ id }) => id === conversationId);
  if (!conversation) throw new Error("对话不存在或已删除");
  return save(
    conversation.title,
    async () => conversationMarkdown(await ask("chat:get-branch", conversationId)),
    window,
  );
}

/** The latest so many messages of a session, with all that was left out for the way. */
export async function readWholeMessages(ask: AskForWindow, sessionId: string, tail: number): Promise<SDKMessage[]> {
  const { messages, revision = "" } = await ask("agent:get-sdk-messages", sessionId, { tail });
  const whole: SDKMessage[] = [];
  for (const message of messages) {
    const { uuid, _riziroBlobs: cut } = message;
    if (!cut || !uuid) whole.push(message);
    else {
      const wanted = { messageUuid: uuid, expectedRevision: revision };
      whole.push((await ask("agent:resolve-message-payload", sessionId, wanted)).message);
    }
  }
  return whole;
}
