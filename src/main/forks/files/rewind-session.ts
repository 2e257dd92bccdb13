/** The rewind in one request: files go back by the runtime's own records, unasked and for good, then the conversation. */
import { isTaskEnd, promptTextOf } from "@riziro/shared/agent-messages";
import type { ConversationRewindResult, FileRewindResult } from "@riziro/shared/messages";
import { createConversationWriter, readLog } from "../conversation";
import { isPi } from "../conversation/runtime-memory";
import type { ForksPorts } from "../ports";
import { rewindFilesFromSnapshot } from "./claude-snapshots";

const LOCK = { running: "会话正在运行中，请停止后再回退", meanwhile: "会话正在回退，请稍候再试" };

export function createSessionRewind({ sessions, runs, attachedTo, checkpoints, historyRewritten }: ForksPorts) {
  const { cutConversation } = createConversationWriter(sessions);

  /** Without a message the session is cleared. */
  return (sessionId: string, uuid = "") =>
    runs.withSessionLock(sessionId, LOCK, async (): Promise<ConversationRewindResult> => {
      const session = sessions.getSession(sessionId)!;
      const folders = sessions.foldersOf(sessionId);
      const log = await readLog(sessions, sessionId);
      // An unknown uuid gives -1 + 1 = 0 and so an empty list, which the next line turns into an
      // error. For a message at index 2 the slice is 0 to 3, the message included.
      const kept = uuid ? log.slice(0, log.findIndex((message) => message.uuid === uuid) + 1) : [];
      if (uuid && kept.length === 0) throw new Error("回退失败：未找到目标消息");

      let fileRewind: FileRewindResult;
      if (isPi(session)) {
        // The first message after the kept ones that ends a task or carries a prompt marks where
        // the undoing starts; it is undefined when none follows.
        const start = log
          .slice(kept.length)
          .find((message) => isTaskEnd(message) || promptTextOf(message) !== undefined);
        fileRewind = await checkpoints.takeBack(sessionId, folders, start?.uuid, uuid ? "rewind" : "clear");
      } else {
        const { directories } = attachedTo(sessionId);
        // A failure becomes a result instead of a throw, so the conversation is still cut and the
        // caller learns why the files stayed.
        fileRewind = await rewindFilesFromSnapshot(session, folders, kept, directories).catch(
          (error: Error) => (
            console.warn("[Agent 编排] 文件恢复失败，继续截断对话:", error),
            { canRewind: false, error: error.message }
          ),
        );
      }
      // This must come after the files: their rewind looks up the kept messages in the stored
      // conversation and needs the turns that are about to go.
      const remainingMessages = await cutConversation(sessionId, uuid);
      historyRewritten(sessionId);
      // On a clear the set is empty.
      await checkpoints.keepOnly(sessionId, new Set(kept.map((message) => message.uuid)));
      return { remainingMessages, fileRewind };
    });
}
