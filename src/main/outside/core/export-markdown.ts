import type { DesktopWindow } from "@riziro/desktop";
import type { SDKMessage } from "@riziro/shared/messages";
import { askingFor, type AskForWindow } from "./ask-core";
import type { CoreTargets } from "./selection";

/** Asks where to put the file, and writes the messages into it. */
export type SaveMarkdown = (
  session: { id: string; title: string },
  readMessages: () => Promise<SDKMessage[]>,
  window: DesktopWindow,
) => Promise<string | null>;

/** The file comes to this machine, so the Core is only asked for what is to stand in it. */
export async function exportMarkdownOf(
  sessionId: string,
  window: DesktopWindow,
  targets: CoreTargets,
  save: SaveMarkdown,
): Promise<string | null> {
  const ask = askingFor(targets, window.id);
  const readMessages = () => readWholeMessages(ask, sessionId, Number.MAX_SAFE_INTEGER);
  const session = await ask("agent:get-session-meta", sessionId);
  if (!session) throw new Error("会话不存在或已删除");
  return save(session, readMessages, window);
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
