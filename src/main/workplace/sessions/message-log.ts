/** The messages of the sessions in the list. Who is not in it has no log, and never gets one again. */
import { createSessionPersistence, type MessageStore, type SessionIndexStore } from "@riziro/storage/sessions";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { SavingListener } from "./interface";
import type { Records } from "./records";

export type MessageLog = ReturnType<typeof createMessageLog>;

interface MessageLogParts {
  store: MessageStore;
  index: SessionIndexStore;
  records: Pick<Records, "update">;
}

export function createMessageLog({ store, index, records }: MessageLogParts) {
  const listeners: SavingListener[] = [];

  /** Trouble with the list is no reason to lose a message. */
  function admits(id: string, messages: readonly SDKMessage[]): boolean {
    try {
      const session = index.get(id);
      if (!session) return false;
      // A batch of assistant messages alone leaves the session unlocked; the first batch with a
      // user message locks it, and later ones skip the update.
      const isFirstUse = !session.agentRuntimeLocked && messages.some(({ type }) => type === "user");
      // Inside the try as well: if this update fails, the message is still admitted.
      if (isFirstUse) records.update(id, { agentRuntimeLocked: true }, { inPassing: true });
    } catch (error) {
      console.warn(`[Agent 会话] 会话索引不可用，消息照常写入 (${id}):`, error);
    }
    return true;
  }

  function write(id: string, messages: readonly SDKMessage[]): void {
    // Stands outside the try in `admits`, so its error reaches the caller and nothing is appended.
    // A session missing from the list, by contrast, costs a warning and no error.
    index.assertWritable();
    if (admits(id, messages)) store.append(id, messages);
    else console.warn(`[Agent 会话] 会话已删除，丢弃后续消息写入: ${id}`);
  }

  // Gets the bare `write`, so errors arrive here without the wrapping that `append` below adds.
  const persistence = createSessionPersistence({
    messages: { append: write, flush: store.flush },
    onStatus(id, status, message) {
      if (status === "failed") console.error(`[Agent 会话] 持久化状态失败: session=${id}; ${message ?? "未知错误"}`);
      for (const tell of listeners) tell(id, status, message);
    },
  });

  return {
    ...persistence,
    // There is no way to unfollow; whoever joins late hears only later statuses.
    follow: (listener: SavingListener): void => void listeners.push(listener),
    // Must come after the spread, so that it wins over any `append` in there.
    append(id: string, messages: readonly SDKMessage[]): void {
      try {
        write(id, messages);
      } catch (cause) {
        console.error(`[Agent 会话] 追加 SDKMessage 失败 (${id}):`, cause);
        throw new Error("追加 SDKMessage 失败", { cause });
      }
    },
  };
}
