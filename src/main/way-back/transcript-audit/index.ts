/** Looks whether what a runtime remembers of a session fits the history that the person sees. It only logs. */
import { stat } from "node:fs/promises";
import { setImmediate } from "node:timers/promises";
import { createLineLog } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import {
  AGENT_RUNTIME_IDS,
  AGENT_RUNTIMES,
  agentRuntimeLabel,
  normalizeAgentRuntime,
  type AgentRuntime,
} from "@riziro/shared/sessions";
import type { Sessions, StoredAgentSession } from "../../workplace/sessions";

interface TranscriptAuditPorts {
  sessions: Pick<Sessions, "listSessions" | "logPathOf">;
  /** The file that this runtime has under the session's runtime id. */
  transcriptOf(session: StoredAgentSession, runtime: AgentRuntime): Promise<string | undefined>;
}

interface Inconsistency {
  kind: "cross-runtime-artifact" | "transcript-message-mismatch";
  detail: string;
  /** The worst are listed first. */
  weight: number;
}

interface TranscriptAuditFinding extends Inconsistency {
  sessionId: string;
  agentRuntime: AgentRuntime;
}

/**
 * Sessions without a runtime id are dropped before this limit applies, so they use up none of the
 * hundred places.
 */
const MAX_SESSIONS = 100;
/**
 * That is 8,388,608 bytes. A file of exactly this size is still read.
 */
const MAX_FILE_BYTES = 8 * 1024 ** 2;
const LISTED = 10;

/**
 * Takes the sessions one after another and returns all findings, heaviest first, though the log
 * lists only some. A failure that ends the scan is logged, not thrown, and the caller gets what
 * was found until then.
 */
export async function auditAgentTranscripts({ sessions, transcriptOf }: TranscriptAuditPorts) {
  const startedAt = performance.now();
  const findings: TranscriptAuditFinding[] = [];
  let scanned = 0;
  let skippedOversize = 0;

  // Compares reply counts if the runtime has a file of its own, and otherwise looks for a file of
  // another runtime. `undefined` means nothing to report, which covers skipped and unreadable
  // files too.
  async function check(session: StoredAgentSession, runtime: AgentRuntime): Promise<Inconsistency | undefined> {
    const { name, keepsMemoryWithSession } = AGENT_RUNTIMES[runtime];
    // For a runtime without `keepsMemoryWithSession` no file is asked for, so such a session goes
    // straight to the search below and its replies are not counted.
    const file = keepsMemoryWithSession && (await transcriptOf(session, runtime));
    if (!file) {
      for (const other of AGENT_RUNTIME_IDS) {
        if (other === runtime || !(await transcriptOf(session, other))) continue;
        const label = agentRuntimeLabel(other);
        const what = keepsMemoryWithSession ? `原生恢复记录属于 ${label}` : `磁盘上存在同 id 的 ${label} 记录`;
        const detail = `会话使用 ${name} 引擎，但${what}；两侧历史不能续写`;
        // It must outweigh every difference in counts yet stay finite: two such weights subtract
        // to 0 in the sort, where two infinities would give NaN.
        return { kind: "cross-runtime-artifact", detail, weight: Number.MAX_VALUE };
      }
      return undefined;
    }
    try {
      // `void` turns the old counter value into `undefined`, so the session is counted as skipped
      // without becoming a finding.
      if ((await stat(file)).size > MAX_FILE_BYTES) return void skippedOversize++;
      const [theirs, ours] = [await countReplies(file), await countReplies(sessions.logPathOf(session.id))];
      if (theirs === ours) return undefined;
      const detail = `${name} 记录有 ${theirs} 条对话消息，Riziro 历史有 ${ours} 条`;
      return { kind: "transcript-message-mismatch", detail, weight: Math.abs(theirs - ours) };
    } catch (error) {
      // An unreadable file costs only this session its comparison; the scan goes on with the next.
      return void console.warn(`[会话对账] 读取 ${name} transcript 失败（已跳过）: ${file}`, error);
    }
  }

  try {
    for (const session of sessions
      .listSessions(true)
      .filter(({ sdkSessionId }) => sdkSessionId)
      .slice(0, MAX_SESSIONS)) {
      // Gives other work on the event loop a turn before each session.
      await setImmediate();
      scanned++;
      const agentRuntime = normalizeAgentRuntime(session.agentRuntime);
      const found = await check(session, agentRuntime);
      if (found) findings.push({ ...found, sessionId: session.id, agentRuntime });
    }
  } catch (error) {
    console.warn("[会话对账] 一致性检查未完成:", error);
  }

  logFindings(findings.sort((one, other) => other.weight - one.weight));
  const counts = `扫描 ${scanned} 个会话，${findings.length} 个不一致，跳过 ${skippedOversize} 个超大文件`;
  if (scanned > 0) console.info(`[会话对账] 完成: ${counts}，${Math.round(performance.now() - startedAt)}ms`);
  return findings;
}

function logFindings(findings: readonly TranscriptAuditFinding[]): void {
  if (findings.length === 0) return;
  console.warn(`[会话对账] 发现 ${findings.length} 个内核/transcript 不一致会话（不会自动修复，请用户处理）：`);
  for (const { kind, sessionId, agentRuntime, detail } of findings.slice(0, LISTED)) {
    console.warn(`[会话对账] - ${kind} session=${sessionId} runtime=${agentRuntime} ${detail}`);
  }
  // With 12 findings, ten are written out and this line stands for the other 2.
  if (findings.length > LISTED) console.warn(`[会话对账] - 其余 ${findings.length - LISTED} 个已省略（见审计摘要）`);
}

/** Only the model's replies are the same on both sides: the runtime is also told things that no person has said. */
async function countReplies(file: string): Promise<number> {
  let count = 0;
  for await (const lines of createLineLog(file).readAll()) count += lines.filter(isReply).length;
  return count;
}

/** In a line of the runtime's or of ours. */
function isReply(line: string): boolean {
  try {
    const { type, message, error, _errorCode } = JSON.parse(line) as Record<string, unknown>;
    // A failed reply may be marked in any of these ways, and is left out on both sides alike.
    if (!isRecord(message) || error || _errorCode || message["stopReason"] === "error") return false;
    const { role, content } = message;
    return (type === "assistant" || role === "assistant") && Array.isArray(content) && content.length > 0;
  } catch {
    // A torn or foreign line is no reply. Even a bare `null` ends here, since taking it apart
    // throws.
    return false;
  }
}
