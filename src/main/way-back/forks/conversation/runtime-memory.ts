/**
 * What a runtime remembers of a session, as far as a given message. A rewind writes that over the runtime's file, a fork
 * into a new one. Where it cannot be had, the runtime starts anew and the next turn tells it the history.
 */
import { randomUUID } from "node:crypto";
import { cp } from "node:fs/promises";
import type { TranscriptForm, TranscriptLine } from "@riziro/agent-core/contract";
import { createLineLog, errorCode, flushAll, readLatestLines } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { isMainReply, type SDKMessage } from "@riziro/shared/agent-messages";
import { normalizeAgentRuntime, traitsOf, type AgentRuntime } from "@riziro/shared/sessions";
import type { SessionFolders, SessionPatch, StoredAgentSession } from "../../../workplace/sessions";
import { findCutPoint } from "./cut-point";
import { missedIn } from "./missed-messages";

interface RuntimeMemory {
  runtimeSessionId: string;
  file: string;
  lines: TranscriptLine[];
}

/** So many lines mostly hold the last reply, and what has come since. Hundreds can hold megabytes. */
const LATELY = 30;
const LONG_AGO = 400;

export const NO_MEMORY = {
  sdkSessionId: undefined,
  piSessionFile: undefined,
} satisfies SessionPatch;

export async function readTranscript(file: string): Promise<TranscriptLine[]> {
  const lines: TranscriptLine[] = [];
  for await (const batch of createLineLog(file).readAll()) {
    for (const text of batch) {
      try {
        const record: unknown = JSON.parse(text);
        if (isRecord(record)) lines.push({ text, record });
      } catch {
        // torn by a crash
      }
    }
  }
  return lines;
}

export type RuntimeMemories = ReturnType<typeof createRuntimeMemories>;

export function createRuntimeMemories(runtimes: Readonly<Record<AgentRuntime, { transcriptForm?: TranscriptForm }>>) {
  const formOf = ({ agentRuntime }: StoredAgentSession) => runtimes[normalizeAgentRuntime(agentRuntime)].transcriptForm;

  /** The file in which the runtime remembers the session. */
  async function find(session: StoredAgentSession, folders: SessionFolders): Promise<string | undefined> {
    const { sdkSessionId, piSessionFile } = session;
    return sdkSessionId ? formOf(session)?.find(folders, sdkSessionId, piSessionFile) : undefined;
  }

  async function recall(
    session: StoredAgentSession,
    folders: SessionFolders,
    kept: readonly SDKMessage[],
  ): Promise<RuntimeMemory | undefined> {
    const form = formOf(session);
    if (!form) return undefined;
    const { sdkSessionId, piSessionFile } = session;
    // A runtime session that was lost has been followed by another; the kept replies may all be the earlier one's.
    for (const runtimeSessionId of new Set([sdkSessionId, kept.findLast(isMainReply)?.session_id])) {
      if (!runtimeSessionId) continue;
      try {
        const file = await form.find(folders, runtimeSessionId, runtimeSessionId === sdkSessionId ? piSessionFile : "");
        if (!file) continue;
        const lines = await readTranscript(file);
        const meanings = lines.map(({ record }) => form.meaningOf(record));
        const last = findCutPoint(kept, meanings, form.replyIdOf);
        if (last !== undefined) return { runtimeSessionId, file, lines: form.through(lines, last) };
      } catch (error) {
        console.warn(`[Agent 会话] 读取 SDK session JSONL 失败: sessionId=${session.id}`, error);
      }
    }
    return undefined;
  }

  /** What a log has and the runtime does not know. `readEnd` reads so many of its last messages. */
  async function missedMessages(
    session: StoredAgentSession,
    folders: SessionFolders,
    readEnd: (count: number) => Promise<SDKMessage[]>,
  ): Promise<SDKMessage[]> {
    const form = formOf(session);
    const file = await find(session, folders);
    if (!form || !file) return readEnd(LONG_AGO);
    let missed: SDKMessage[] = [];
    for (const count of [LATELY, LONG_AGO]) {
      const log = await readEnd(count);
      const { messages, isAll } = await missedIn(log, log.length < count, readLatestLines(file), form);
      missed = messages;
      if (isAll) break;
    }
    return missed;
  }

  /** Makes a runtime session of its own for `owner`. Resolves with what its record must say to go on there. */
  async function plant(
    { runtimeSessionId, lines }: RuntimeMemory,
    owner: StoredAgentSession,
    folders: SessionFolders,
    adapt: <Value>(value: Value) => Value = (value) => value,
  ) {
    // A runtime without a transcript form could not have recalled the memory that is planted here.
    const form = formOf(owner)!;
    const sdkSessionId = randomUUID();
    const file = await form.pathFor(folders, sdkSessionId);
    async function* texts() {
      for (const { record } of lines) yield JSON.stringify(form.renamed(adapt(record), sdkSessionId));
    }
    await createLineLog(file).replace(texts());
    const targets = form.besides(folders, sdkSessionId);
    for (const [place, folder] of form.besides(folders, runtimeSessionId).entries()) {
      await cp(folder, targets[place]!, { recursive: true }).catch((error: unknown) => {
        if (errorCode(error) !== "ENOENT") console.warn(`[Agent 会话] 复制内核的附属文件失败 (${folder}):`, error);
      });
    }
    await flushAll(...targets);
    const isWithSession = traitsOf(owner.agentRuntime).keepsMemoryWithSession;
    return { sdkSessionId, piSessionFile: isWithSession ? file : undefined };
  }

  return { find, recall, missedMessages, plant };
}
