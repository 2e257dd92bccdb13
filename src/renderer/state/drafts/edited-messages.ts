/**
 * What a person is making of a message that they had sent. The pencil finds it again, in any window, until it is sent or
 * given up.
 */
import { openKeptDrafts } from "./kept-drafts";

const kept = openKeptDrafts<string>("edited-messages", "修改中的消息");
const keyOf = (sessionId: string, messageId: string) => `${sessionId}/${messageId}`;

export const readEditedMessage = (sessionId: string, messageId: string): Promise<string | undefined> =>
  kept.read(keyOf(sessionId, messageId)).catch((error: unknown) => {
    console.error("[草稿] 读取修改中的消息失败:", error);
    return undefined;
  });

/** An empty text is none. */
export const keepEditedMessage = (sessionId: string, messageId: string, text = ""): void =>
  kept.write([[keyOf(sessionId, messageId), text || null]]);

/** The session or conversation is deleted. */
export function forgetEditedMessages(sessionId: string): void {
  kept
    .readAll()
    .then((all) => kept.forget([...all.keys()].filter((key) => key.startsWith(keyOf(sessionId, "")))))
    .catch((error: unknown) => console.warn("[草稿] 清理修改中的消息失败:", error));
}
