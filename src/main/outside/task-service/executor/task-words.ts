/** What the agent is told of a task, and what whoever ordered it hears of the agent's work. */
import { textsIn } from "@riziro/shared";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import type { TaskArtifact, TaskResult } from "../protocol/task";
import { isWriting, type TaskRequest } from "../protocol/task-request";

const RESULT_SUMMARY_MAX_CHARS = 4_000;
const TRANSCRIPT_MAX_CHARS = 200_000;
/**
 * buildTaskResult puts the session's id behind this prefix and sessionOfArtifact cuts it off
 * again, so artifacts kept under one prefix no longer lead to their session once it is changed.
 */
const TRANSCRIPT_ID = "session-transcript-";

const READS_ONLY = "只读取工作区：不修改任何文件，也不运行会产生影响的命令";

export function buildTaskPrompt(request: TaskRequest): string {
  const { taskId, objective, context } = request;
  // A new array, so the request's own constraints stay as they are. A task that does not write has
  // at least this one constraint.
  const constraints = [...request.constraints, ...(isWriting(request) ? [] : [READS_ONLY])];
  // An empty list gives no lines at all, so a heading never stands without items. The leading ""
  // sets a blank line before each section.
  const list = (heading: string, items: readonly string[]) =>
    items.length > 0 ? ["", heading, ...items.map((item) => `- ${item}`)] : [];
  return [
    `你是由 Zozuve Daduz Ovuzov 调度的本地执行节点。任务 ID：${taskId}。`,
    "",
    `目标：${objective}`,
    ...list("约束（必须遵守）：", constraints),
    ...list("相关文件：", context.files),
    ...(context.notes ? ["", `补充说明：${context.notes}`] : []),
    "",
    "完成后用中文简要总结结果：做了什么、如何验证及验证结果、还有什么没有解决。",
    "不要声称运行过实际没有运行的命令或测试。",
  ].join("\n");
}

export function buildTaskResult(taskId: string, messages: readonly SDKMessage[], sessionId: string): TaskResult {
  const artifactId = TRANSCRIPT_ID + sessionId;
  // Searches from the end and passes over steps without text: after "A", "B" and a message that
  // only calls a tool, "B" becomes the summary.
  const summary = messages.findLast((message) => message.type === "assistant" && spokenText(message));
  const transcript: TaskArtifact = {
    artifactId,
    taskId,
    kind: "log",
    mimeType: "text/markdown",
    createdAt: Date.now(),
    label: `Fabric 任务会话转录（session ${sessionId}）`,
  };
  return {
    status: "completed",
    summary: (summary && spokenText(summary)?.slice(0, RESULT_SUMMARY_MAX_CHARS)) ?? "（无文本总结）",
    changedFiles: [],
    testResults: [],
    blockers: [],
    nextActions: [],
    artifacts: [transcript],
    evidence: [{ type: "log", ref: artifactId }],
  };
}

/** The session that an artifact tells of. */
export const sessionOfArtifact = ({ artifactId }: TaskArtifact): string | undefined =>
  artifactId.startsWith(TRANSCRIPT_ID) ? artifactId.slice(TRANSCRIPT_ID.length) : undefined;

/** Only what was said for the task: a person may have gone on in its session, and that is theirs. */
export const messagesOfTask = (messages: readonly SDKMessage[], taskId: string): SDKMessage[] =>
  messages.filter(({ _provenance }) => normalizeMessageProvenance(_provenance)?.taskId === taskId);

export function renderTranscript(messages: readonly SDKMessage[]): string {
  const parts = messages.flatMap((message) => {
    const text = spokenText(message);
    // Without a time the heading shows 1970-01-01T00:00:00.000Z; toISOString would throw on an
    // undefined date.
    return text ? `## ${message.type}（${new Date(message._createdAt ?? 0).toISOString()}）\n\n${text}` : [];
  });
  // Cut after joining, so headings and separators count towards the limit, and a long session
  // loses its end, not its beginning.
  return parts.join("\n\n---\n\n").slice(0, TRANSCRIPT_MAX_CHARS);
}

/** Undefined for steps, results of tools, and what sub-agents say among themselves. */
function spokenText(message: SDKMessage): string | undefined {
  if (message.type === "user") return promptTextOf(message)?.trim() || undefined;
  if (message.type !== "assistant" || message.parent_tool_use_id) return undefined;
  // Blank text becomes undefined, not "", because the fallback summary in buildTaskResult hangs on
  // ??, which an empty string would pass.
  return textsIn(message.message.content).join("\n").trim() || undefined;
}
