/*
 * Turns a session's stream state, error, live messages and child count into one status through
 * early returns, so the first condition that holds decides: stopping, then compaction, background
 * wait, not running, retrying, and last failed or running.
 */
import type { SDKMessage } from "@riziro/shared/messages";
import type { AgentStreamingState } from "./stream-state";

interface AgentRunStatus {
  kind: "none" | "stopping" | "retrying" | "interrupted" | "running" | "background" | "delegation";
  /** Something of the session is still at work, whatever is shown. */
  active: boolean;
  label: string;
  showRunningIndicator: boolean;
  showRetry: boolean;
}

/** The one line that says how a session's run stands. */
export function describeAgentRunStatus(
  stream: AgentStreamingState,
  streamError: string | null,
  liveMessages: readonly SDKMessage[],
  /** Child sessions that still work for it. */
  childCount = 0,
): AgentRunStatus {
  const { running, stopping = false, backgroundWaiting = false, retrying } = stream;
  // `active` follows the stream and not the kind: a compaction during a run gives "none" with
  // `active` true.
  const status = (kind: AgentRunStatus["kind"], label = "", showRetry = false): AgentRunStatus => ({
    kind,
    active: running || stopping || backgroundWaiting,
    label,
    showRunningIndicator: kind === "running",
    showRetry,
  });

  if (stopping) return status("stopping", "正在停止，等待运行结束确认");
  if (stream.isCompacting || stream.compactInFlight) return status("none");
  const children = childCount > 0 ? `${childCount} 个协作子会话` : "";
  if (backgroundWaiting) {
    // With `childCount` 2 this reads "后台任务和 2 个协作子会话仍在执行"; with 0, `children` is empty and the "和"
    // goes too.
    return status("background", `本轮已答复，后台任务${children && `和 ${children}`}仍在执行`);
  }
  if (!running) return children ? status("delegation", `本轮已答复，仍在等待 ${children}`) : status("none");
  if (retrying && !retrying.failed) return status("retrying", "", true);
  // A `retrying` that gets here has failed. Only the newest assistant message counts, so a later
  // reply without an error outweighs an earlier failed one.
  const hasFailed = streamError || retrying || liveMessages.findLast((each) => each.type === "assistant")?.error;
  return hasFailed ? status("interrupted", "输出异常，运行尚未结束", retrying !== undefined) : status("running");
}
