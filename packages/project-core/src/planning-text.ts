/*
 * Turns the summary of a task graph into a Chinese prompt, built as a list of lines and joined at
 * the end. The counts and the closing request are always there; the other sections appear only
 * when they have something to tell.
 */
import type { TaskGraphSummary } from "@riziro/shared/messages";

/** Reminds an agent of what it has planned and done, so that it goes on as if it had never stopped. */
export function buildTaskGraphPrompt(summary: TaskGraphSummary): string {
  const { totalTasks, statusCounts, nextPending, recentCompleted, recentCancelled } = summary;
  // A status that no task has may be absent from the counts, and reads as 0.
  const { completed = 0, in_progress: inProgress = 0, pending = 0, failed = 0, cancelled = 0 } = statusCounts;
  const lines = [
    `你已经在这个项目中规划了 ${totalTasks} 个任务。`,
    `其中 ${completed} 个已完成${inProgress > 0 ? `，${inProgress} 个正在进行中` : ""}，${pending} 个待处理。`,
  ];
  if (failed > 0) lines.push(`有 ${failed} 个任务遇到了问题，需要重新评估。`);
  // The number comes from the counts and the names from recentCancelled, so the list may be
  // shorter than the number says.
  if (cancelled > 0) {
    lines.push(
      "",
      `⚠️ 有 ${cancelled} 个任务已被用户手动取消（通常意味着方向变更）：`,
      ...recentCancelled.map(({ subject }) => `- ${subject}（已废弃，不要恢复）`),
      "如果用户表达了新方向，请创建新任务并用 @forkFrom 标记分叉来源。",
    );
  }
  if (recentCompleted.length > 0) {
    lines.push(
      "",
      "最近完成的工作：",
      ...recentCompleted.map(
        ({ subject, artifact }) => `- ${subject}${artifact.length > 0 ? `（产出：${artifact.join(", ")}）` : ""}`,
      ),
    );
  }
  if (nextPending.length > 0) {
    lines.push("", "接下来可以推进的任务：", ...nextPending.map(({ subject }) => `- ${subject}`));
  }
  lines.push("", "请自然地继续推进这些任务，就像你一直记得这些进展一样。不需要提及任何底层的追踪机制。");
  return lines.join("\n");
}
