/** Takes a conversation back to one of its messages, in the log and in the runtime's memory. No working file is touched. */
import { createLineLog } from "@riziro/storage/files";
import { isMainReply, withoutRefused, type SDKMessage } from "@riziro/shared/agent-messages";
import type { SessionPatch, Sessions, StoredAgentSession } from "../../../workplace/sessions";
import { NO_MEMORY, type RuntimeMemories } from "./runtime-memory";

export interface ConversationWriter {
  /**
   * Keeps so many messages of the log, from its beginning. The caller holds the session's lock. When it fails, the log is
   * as it was and the model will know all of it.
   */
  cutConversation(sessionId: string, keptCount: number): Promise<void>;
  /** What the log has of late, and its runtime does not know. */
  missedMessages(sessionId: string): Promise<SDKMessage[]>;
  /**
   * Before a turn. Nobody flushes a runtime's own record, so after a power cut it may lack turns that the log has; in a
   * project, another installation may have had some at any time. Then it is taken back to where it is whole, and the next
   * prompt tells the rest. The same is done with a question that was refused for its content.
   */
  completeMemory(sessionId: string, modelId: string): Promise<void>;
  /** The one file of the runtime's that a cut may rewrite. */
  transcriptFileOf(sessionId: string): Promise<string | undefined>;
}

type ConversationSessions = Pick<
  Sessions,
  "getSession" | "updateSession" | "foldersOf" | "readPage" | "readNewest" | "replaceMessages"
>;

/** The lines of a log among which a model's last reply is looked for. */
const LATELY = 1000;

/** And among these first. */
const JUST_NOW = 30;

const isReplyOf = (modelId: string) => (message: SDKMessage) =>
  isMainReply(message) && message._channelModelId === modelId;

/** All of a log, with its long texts left where they lie. */
export async function readLog(sessions: Pick<Sessions, "readPage">, sessionId: string): Promise<SDKMessage[]> {
  return (await sessions.readPage(sessionId, { tail: Number.MAX_SAFE_INTEGER })).messages;
}

export function createConversationWriter(
  sessions: ConversationSessions,
  memories: RuntimeMemories,
  /** The runtime no longer knows all that was said. */
  onForgotten: (sessionId: string) => void,
): ConversationWriter {
  function known(sessionId: string): StoredAgentSession {
    const session = sessions.getSession(sessionId);
    if (!session) throw new Error(`Agent 会话不存在: ${sessionId}`);
    return session;
  }

  /** Before the log is cut: after a crash between the two the model is told what it lacks. */
  async function cutMemory(session: StoredAgentSession, kept: readonly SDKMessage[]): Promise<void> {
    const folders = sessions.foldersOf(session.id);
    const write = (patch: SessionPatch) => void sessions.updateSession(session.id, patch);
    const forget = () => write(NO_MEMORY);
    onForgotten(session.id);
    const memory = kept.length > 0 ? await memories.recall(session, folders, kept) : undefined;
    if (!memory) return forget();
    try {
      // An earlier runtime session may be that of the session from which this one was forked.
      if (memory.runtimeSessionId !== session.sdkSessionId) write(await memories.plant(memory, session, folders));
      else await createLineLog(memory.file).replace(memory.lines.map(({ text }) => text));
    } catch (error) {
      console.warn(`[Agent 回退] 内核的会话记录无法重建，下一轮改为回填历史: session=${session.id}`, error);
      forget();
    }
  }

  /** The model's service has refused something of the session, and accepted nothing since. */
  async function holdsRefused(id: string, modelId: string): Promise<boolean> {
    let { messages } = await sessions.readPage(id, { tail: JUST_NOW });
    // Another model has answered, perhaps for a long time.
    const last = messages.findLast(isMainReply);
    if (last && last._channelModelId !== modelId) ({ messages } = await sessions.readPage(id, { tail: LATELY }));
    const doubtful = messages.slice(messages.findLastIndex(isReplyOf(modelId)) + 1);
    return withoutRefused(doubtful, modelId).length < doubtful.length;
  }

  /** As far as the model's service has accepted it. The next prompt tells the rest, without what was refused. */
  async function acceptedPart(id: string, modelId: string): Promise<SDKMessage[]> {
    const log = await readLog(sessions, id);
    const told = new Set(withoutRefused(log, modelId));
    const lastReply = log.findLastIndex((message) => told.has(message) && isReplyOf(modelId)(message));
    return log.slice(
      0,
      log.findIndex((message, place) => place > lastReply && !told.has(message)),
    );
  }

  const missedMessages = (sessionId: string) =>
    memories.missedMessages(known(sessionId), sessions.foldersOf(sessionId), (count) =>
      sessions.readNewest(sessionId, count),
    );

  return {
    missedMessages,

    async completeMemory(sessionId, modelId) {
      const session = known(sessionId);
      if (await holdsRefused(sessionId, modelId)) {
        return cutMemory(session, await acceptedPart(sessionId, modelId));
      }
      // A session that is gone begins anew, and its agent is told so.
      if (!(await memories.find(session, sessions.foldersOf(sessionId)))) return;
      const missed = await missedMessages(sessionId);
      if (!missed.some(isMainReply)) return;
      console.warn(`[Agent 会话] 内核的会话记录缺少已有的回复，下一轮补上: session=${sessionId}`);
      await cutMemory(session, await readLog(sessions, sessionId));
    },

    transcriptFileOf: (sessionId) => memories.find(known(sessionId), sessions.foldersOf(sessionId)),

    async cutConversation(sessionId, keptCount) {
      const session = known(sessionId);
      const messages = await readLog(sessions, sessionId);
      const kept = messages.slice(0, keptCount);
      if (kept.length > 0 && kept.length === messages.length) return;
      await cutMemory(session, kept);
      await sessions.replaceMessages(sessionId, kept);
      console.info(`[Agent 会话] 消息已截断: sessionId=${sessionId}, 保留 ${kept.length}/${messages.length} 条`);
    },
  };
}
