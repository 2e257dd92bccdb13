/**
 * What a runtime remembers of a session, as far as a given message. A rewind writes that over the runtime's file, a fork
 * into a new one. Where it cannot be had, the runtime starts anew and the next turn tells it the history.
 */
import { randomUUID } from "node:crypto";
import { cp } from "node:fs/promises";
import type { TranscriptForm, TranscriptLine } from "@riziro/agent-core/contract";
import { createLineLog, errorCode, flushAll } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import {
  isMainReply,
  isNotedIn,
  promptTextOf,
  unheardNote,
  type SDKAssistantMessage,
  type SDKMessage,
} from "@riziro/shared/agent-messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import { normalizeAgentRuntime, traitsOf, type AgentRuntime } from "@riziro/shared/sessions";
import type { SessionFolders, SessionPatch, StoredAgentSession } from "../../../workplace/sessions";
import { findCutPoint } from "./cut-point";

interface RuntimeMemory {
  runtimeSessionId: string;
  file: string;
  lines: TranscriptLine[];
  heardThrough: string | undefined;
  /** For the end of the log. */
  note: SDKMessage[];
}

export const NO_MEMORY = {
  sdkSessionId: undefined,
  piSessionFile: undefined,
  resumeAtMessageUuid: undefined,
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

const joinedLines = (lines: readonly TranscriptLine[]) => lines.map(({ text }) => text).join("\n");

/** What is said while a reply grows stands before it in the log, but its agent reads it later, or never. */
function noteOfUnheard(kept: readonly SDKMessage[], heardThrough: string | undefined, lines: TranscriptLine[]) {
  const heard = kept.slice(0, kept.findIndex(({ uuid }) => uuid === heardThrough) + 1);
  const turnOf = (message?: SDKMessage) => normalizeMessageProvenance(message?._provenance)?.runId;
  const turn = turnOf(heard.findLast(isMainReply));
  const ofTurn = heard.filter((message) => promptTextOf(message) !== undefined && turnOf(message) === turn);
  // The first word of a turn is what its first reply answers.
  const record = joinedLines(lines);
  const unheard = ofTurn.slice(1).flatMap((message) => (isNotedIn(record, message) ? [] : (message.uuid ?? [])));
  return unheard.length > 0 ? [unheardNote(unheard, randomUUID())] : [];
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
        const cut = findCutPoint(kept, meanings, form.nameOf);
        if (!cut) continue;
        const { heardThrough } = cut;
        const own = form.through(lines, cut.line);
        return { runtimeSessionId, file, lines: own, heardThrough, note: noteOfUnheard(kept, heardThrough, own) };
      } catch (error) {
        console.warn(`[Agent 会话] 读取 SDK session JSONL 失败: sessionId=${session.id}`, error);
      }
    }
    return undefined;
  }

  /** What the runtime has noted since the model's last reply. Words that still waited to be read are not among it. */
  async function notedSinceReply(session: StoredAgentSession, folders: SessionFolders): Promise<string> {
    const form = formOf(session);
    const file = await find(session, folders);
    const lines = file ? await readTranscript(file) : [];
    if (!form || lines.length === 0) return "";
    const noted = form.through(lines, lines.length - 1);
    const last = noted.findLastIndex(({ record }) => form.meaningOf(record).reply !== undefined);
    return joinedLines(noted.slice(last + 1));
  }

  /** Makes a runtime session of its own for `owner`. Resolves with what its record must say to go on there. */
  async function plant(
    { runtimeSessionId, lines, heardThrough }: Omit<RuntimeMemory, "note">,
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
    return { sdkSessionId, piSessionFile: isWithSession ? file : undefined, resumeAtMessageUuid: heardThrough };
  }

  return {
    find,
    recall,
    notedSinceReply,
    plant,
    nameOfReply: (session: StoredAgentSession, reply: SDKAssistantMessage) => formOf(session)?.nameOf(reply),
  };
}
