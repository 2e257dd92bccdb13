/** Takes a conversation back to one of its messages, in the log and in the runtime's memory. No working file is touched. */
import { open } from "node:fs/promises";
import { createLineLog, readBytes } from "@riziro/storage/files";
import { isMainReply, withoutRefused, type SDKAssistantMessage, type SDKMessage } from "@riziro/shared/agent-messages";
import type { SessionPatch, Sessions, StoredAgentSession } from "../../../workplace/sessions";
import { NO_MEMORY, type RuntimeMemories } from "./runtime-memory";

export interface ConversationWriter {
  /**
   * Keeps the log up to and including this message; "" keeps nothing. The caller holds the session's lock. Resolves with
   * the number of messages left. When it fails, the log is as it was and the model will know all of it.
   */
  cutConversation(sessionId: string, keepThroughUuid: string): Promise<number>;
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
  "getSession" | "updateSession" | "foldersOf" | "readPage" | "replaceMessages"
>;

/** The lines of a log among which its last finished turn is looked for. */
const LATELY = 1000;

/** And among these its last turn. */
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
): ConversationWriter {
  function known(sessionId: string): StoredAgentSession {
    const session = sessions.getSession(sessionId);
    if (!session) throw new Error(`Agent 会话不存在: ${sessionId}`);
    return session;
  }

  /**
   * The record is written first: after a crash between two steps the model is told what it lacks of the log. Resolves with
   * what the log needs to say of that beside the kept messages.
   */
  async function cutMemory(session: StoredAgentSession, kept: readonly SDKMessage[]): Promise<SDKMessage[]> {
    const folders = sessions.foldersOf(session.id);
    const write = (patch: SessionPatch) => void sessions.updateSession(session.id, patch);
    const forget = () => (write(NO_MEMORY), []);
    const memory = kept.length > 0 ? await memories.recall(session, folders, kept) : undefined;
    if (!memory) return forget();
    try {
      // An earlier runtime session may be that of the session from which this one was forked.
      if (memory.runtimeSessionId !== session.sdkSessionId) write(await memories.plant(memory, session, folders));
      else {
        write({ resumeAtMessageUuid: memory.heardThrough });
        await createLineLog(memory.file).replace(memory.lines.map(({ text }) => text));
      }
      return memory.note;
    } catch (error) {
      console.warn(`[Agent 回退] 内核的会话记录无法重建，下一轮改为回填历史: session=${session.id}`, error);
      return forget();
    }
  }

  const complete = new Set<string>();

  /** The last reply in a turn that has come to its end. What a runtime keeps of an unfinished one is its own affair. */
  async function lastFinishedReply(sessionId: string): Promise<SDKAssistantMessage | undefined> {
    for (const tail of [JUST_NOW, LATELY]) {
      const { messages } = await sessions.readPage(sessionId, { tail });
      const end = messages.findLastIndex((message) => message.type === "result" && message.subtype === "success");
      const reply = messages.slice(0, Math.max(0, end)).findLast(isMainReply);
      if (reply) return reply;
    }
    return undefined;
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

  return {
    async completeMemory(sessionId, modelId) {
      const session = known(sessionId);
      if (await holdsRefused(sessionId, modelId)) {
        return void (await cutMemory(session, await acceptedPart(sessionId, modelId)));
      }
      if (complete.has(sessionId) && session.storageLayout !== "project") return;
      complete.add(sessionId);
      const file = !session.resumeAtMessageUuid && (await memories.find(session, sessions.foldersOf(sessionId)));
      const reply = file && (await lastFinishedReply(sessionId));
      const name = reply && memories.nameOfReply(session, reply);
      if (!file || !name || (await isNoted(file, name))) return;
      console.warn(`[Agent 会话] 内核的会话记录缺少已完成的轮次，下一轮补上: session=${sessionId}`);
      await cutMemory(session, await readLog(sessions, sessionId));
    },

    transcriptFileOf: (sessionId) => memories.find(known(sessionId), sessions.foldersOf(sessionId)),

    async cutConversation(sessionId, uuid) {
      const session = known(sessionId);
      const messages = await readLog(sessions, sessionId);
      const kept = uuid ? messages.slice(0, messages.findIndex((message) => message.uuid === uuid) + 1) : [];
      if (uuid && kept.length === 0)
        throw new Error(`[Agent 会话] 截断失败: 未找到 uuid=${uuid}, sessionId=${sessionId}`);
      if (uuid && kept.length === messages.length) return kept.length;
      const note = await cutMemory(session, kept);
      await sessions.replaceMessages(sessionId, [...kept, ...note]);
      console.info(`[Agent 会话] 消息已截断: sessionId=${sessionId}, 保留 ${kept.length}/${messages.length} 条`);
      return kept.length;
    },
  };
}

const END_BYTES = 256 * 1024;

/** A runtime's own record can be hundreds of megabytes long, and what was said last stands at its end. */
async function isNoted(path: string, name: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    if ((await readBytes(file, Math.max(0, size - END_BYTES), size)).includes(name)) return true;
    return size > END_BYTES && (await file.readFile()).includes(name);
  } finally {
    await file.close();
  }
}
