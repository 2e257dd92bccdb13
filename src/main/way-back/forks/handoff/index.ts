/** A long session hands its work to a fresh one, through a document that its own model writes. */
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/storage/files";
import { replyText } from "@riziro/shared/agent-messages";
import type { AgentHandoff } from "@riziro/shared/messages";
import { HANDOFF_REQUEST_TEXT, SESSION_HANDOFF_PROMPT } from "@riziro/shared/run-prompts";
import { readLog } from "../conversation";
import type { ForksPorts } from "../ports";
import { createSuccessor } from "../successor";
import { movingPaths } from "../working-files";
import { handoffDocument, handoffTitle, transcriptSummary } from "./document";

const LONGEST_WRITING_MS = 120_000;

export function createHandoff({ layout, sessions, runs }: ForksPorts) {
  /**
   * Empty unless the model has finished it in time: half a document would pass for a whole one. Undefined when it was
   * stopped.
   */
  async function askModel(sessionId: string): Promise<string | undefined> {
    // A promise settles once, so the first of timeout, completion and end of the run decides, and
    // later calls to resolve change nothing.
    const { promise: written, resolve } = Promise.withResolvers<string | undefined>();
    // The empty string makes createHandoffSession fall back to the summary of the log.
    const giveUp = (...words: unknown[]) => (console.warn(...words), resolve(""));
    const timer = setTimeout(giveUp, LONGEST_WRITING_MS, "[会话交接] 模型撰写交接文档超时，改用已有内容或兜底摘要");
    runs
      .runAgentHeadless(
        {
          sessionId,
          userMessage: SESSION_HANDOFF_PROMPT,
          rawUserMessage: HANDOFF_REQUEST_TEXT,
          initiator: "automation",
          withoutTools: true,
          // The person has asked for it, and no schedule.
          taskOrigin: { actor: { type: "user" } },
        },
        {
          source: "automation",
          // Only logs. The waiting ends through onComplete, the end of the run or the timer.
          onError: (error) => console.warn("[会话交接] 模型撰写交接文档失败:", error),
          onComplete: ({ outcomeStatus, messages = [] }) =>
            resolve(outcomeStatus === "stopped" ? undefined : outcomeStatus === "completed" ? replyText(messages) : ""),
        },
      )
      .then(
        () => resolve(""),
        (error: unknown) => giveUp("[会话交接] 模型撰写交接文档异常:", error),
      );
    // Without this the timer would still fire after an answer and log a timeout that never
    // happened.
    return written.finally(() => clearTimeout(timer));
  }

  /** Answers null when it was called off. */
  return async function createHandoffSession(sessionId: string): Promise<AgentHandoff | null> {
    const source = sessions.getSession(sessionId);
    if (!source) throw new Error(`Agent 会话不存在: ${sessionId}`);
    const { cwd, workDir } = sessions.foldersOf(sessionId);
    // Asked before the successor exists, so a handoff that is called off leaves no session behind.
    const written = await askModel(sessionId);
    // Compares with undefined, because an empty string is also falsy but means that the summary
    // has to serve.
    if (written === undefined) return null;
    const handoffSource = written ? "agent" : "transcript";
    // The log is read after the model's run, so it may hold the handoff request itself, which
    // transcriptSummary filters out.
    const body = written || transcriptSummary(await readLog(sessions, sessionId), cwd);

    // One moment serves both the file name and the time given in the document.
    const now = new Date();
    const handoffPath = join(layout.handoffsDir, `${source.id}-${now.getTime()}.md`);
    const session = await createSuccessor(sessions, source, {
      title: handoffTitle(source.title),
      // Runs inside createSuccessor, after the files have been copied. If the document cannot be
      // written, the new session is deleted again. Paths in the body that lead into the source's
      // folder are changed to name the successor's copies.
      async fill({ id }) {
        const moved = await movingPaths(workDir, sessions.foldersOf(id).workDir);
        await atomicWriteFile(handoffPath, handoffDocument(source, moved(body), handoffSource, now));
      },
    });
    console.info(`[会话交接] ${source.id} → ${session.id}（文档来源: ${handoffSource}，${handoffPath}）`);
    return { session, fromSessionId: source.id, handoffPath, handoffDir: layout.handoffsDir, handoffSource };
  };
}
