/*
 * Shows the chosen task in full, offers the actions that fit its state, and takes feedback on it
 * for the agent. Actions on the task go to the host through desktopAPI, while feedback is sent as
 * a message of the session, with a description of the task put in front. The input is keyed by the
 * task id, so choosing another task mounts a fresh one and drops the draft, the error and the
 * sending state.
 */
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { ArrowUp, X } from "lucide-react";
import { useState, type KeyboardEvent } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { takesEscape } from "../../../ui/escape-key";
import { IconButton } from "../../../ui/icon-button";
import { TextField } from "../../../ui/text-field";
import { newMessage } from "../sending/agent-message";
import { refusalText, sendAtOnce } from "../sending/send-turn";
import { describeTaskForAgent } from "./graph-layout";
import { taskLooks, type HarnessState } from "./task-look";

interface TaskDetailsProps {
  sessionId: string;
  task: TaskGraphNode;
  graph: TaskGraph;
  harness: HarnessState;
  /** Leads to the session that works on it. */
  onOpenWorker: (() => void) | undefined;
  /**
   * Called both by the close control and after feedback was sent, so it must be fit to unmount
   * this panel.
   */
  onClose(): void;
}

/** Below the graph: all of the chosen task, and the place to say something about it. */
export function TaskDetails({ sessionId, task, graph, harness, onOpenWorker, onClose }: TaskDetailsProps) {
  const { id, subject, description, status, abandonReason, artifact } = task;
  // Reached just when the harness state allows it, since the button is rendered under
  // canManuallyContinue.
  const proceed = useAction("任务没能继续", () => desktopAPI.continuePiHarnessCandidate(sessionId, id));
  // Who works on a task for the agent is stopped where they work.
  const isOwn = !onOpenWorker && !abandonReason && status !== "completed";
  const isCancelled = status === "cancelled";
  // One action serves both directions, and the status at render time decides which. A cancelled
  // task is restored; any other that shows the button is cancelled.
  const cancel = useAction(isCancelled ? "任务没能恢复" : "任务没能取消", async () => {
    // Restoring leads to pending, whatever the status was before the cancelling: a task cancelled
    // while in progress does not come back as in progress.
    const payload = { newStatus: isCancelled ? "pending" : "cancelled" };
    // The change is appended as an event and the local graph is left alone, so the new status
    // shows once the graph has been read again.
    await desktopAPI.appendGraphEvent(sessionId, { type: "task_status_changed", taskId: id, payload });
    toast.success(`任务已${isCancelled ? "恢复" : "取消"}`, { description: "Agent 收到下一条消息时会得知。" });
  });
  return (
    <footer className="flex max-h-1/2 shrink-0 flex-col gap-2 border-t border-border px-5 py-3 text-control">
      <div className="flex min-h-0 flex-col gap-1 overflow-y-auto select-text">
        <h3 className="flex items-baseline gap-2 font-medium">
          <span className="min-w-0 break-words">{subject}</span>
          <span className={`shrink-0 text-caption font-normal ${taskLooks[status].tone}`}>
            {taskLooks[status].label}
          </span>
        </h3>
        {[abandonReason && `放弃：${abandonReason}`, description, ...harness.notes].map(
          (text, index) =>
            text && (
              <p key={index} className="whitespace-pre-wrap break-words text-muted-foreground">
                {text}
              </p>
            ),
        )}
        {artifact.length > 0 && <p className="break-all text-muted-foreground">产出文件：{artifact.join("、")}</p>}
      </div>
      {(onOpenWorker || harness.canManuallyContinue || isOwn) && (
        <div className="flex gap-2">
          {onOpenWorker && (
            <Button size="small" onClick={onOpenWorker}>
              查看子会话
            </Button>
          )}
          {harness.canManuallyContinue && (
            <Button size="small" isBusy={proceed.isBusy} onClick={() => proceed.run()}>
              继续这个任务
            </Button>
          )}
          {isOwn && (
            <Button size="small" isBusy={cancel.isBusy} onClick={() => cancel.run()}>
              {isCancelled ? "恢复任务" : "取消任务"}
            </Button>
          )}
        </div>
      )}
      <GraphQuestionInput key={id} sessionId={sessionId} task={task} graph={graph} onClose={onClose} />
    </footer>
  );
}

/** What is said here reaches the agent with the task and its neighbours. */
function GraphQuestionInput({ sessionId, task, graph, onClose }: Omit<TaskDetailsProps, "harness" | "onOpenWorker">) {
  const store = useStore();
  // These two flags choose the placeholder, with running checked first; sending is not blocked by
  // either.
  const { running, backgroundWaiting } = useAtomValue(agentStateOf(sessionId).stream);
  const [text, setText] = useState("");
  const [error, setError] = useState<string>();
  const [isSending, setIsSending] = useState(false);

  async function send(): Promise<void> {
    const feedback = text.trim();
    // The Enter key calls send directly, past the disabled state of the button, so blank text and
    // a second send have to be stopped here as well.
    if (!feedback || isSending) return;
    setIsSending(true);
    setError(undefined);
    try {
      // This text shadows the state of the same name. It is what the agent reads: the task's
      // description first, then the trimmed feedback.
      const text = `${describeTaskForAgent(task, graph)}\n\n用户的反馈：${feedback}`;
      // The conversation shows the person's own words and the task's subject in place of the
      // longer text with the graph context.
      const shownText = `${feedback}\n\n（关于任务「${task.subject}」）`;
      await sendAtOnce(store, sessionId, { ...newMessage(text), shownText });
      // After success isSending stays true, because closing is expected to remove the input; the
      // failure path below is the one that resets it.
      onClose();
    } catch (cause) {
      console.error("[GraphQuestionInput] 发送失败:", cause);
      // The typed text is left in the field, so the person can send it again after a refusal.
      setError(refusalText(cause));
      setIsSending(false);
    }
  }
  function onKeyDown({ key, shiftKey, nativeEvent }: KeyboardEvent): void {
    // While an input method is composing, Enter and Escape belong to it. Without this check,
    // confirming a Chinese candidate would send the half-written feedback.
    if (nativeEvent.isComposing) return;
    // Shift with Enter is not handled here, so it is left to the field.
    if (key === "Enter" && !shiftKey) void send();
    if (key === "Escape") onClose();
  }
  return (
    <div className="flex items-start gap-1">
      <div className="min-w-0 flex-1">
        <TextField
          {...takesEscape}
          autoFocus
          aria-label={`回复：${task.subject}`}
          placeholder={
            running
              ? "输入反馈，Agent 将自动调整任务…"
              : backgroundWaiting
                ? "输入反馈，等待后台任务完成后 Agent 将处理…"
                : "输入反馈，启动 Agent 调整任务…"
          }
          value={text}
          error={error}
          onChange={setText}
          onKeyDown={onKeyDown}
        />
      </div>
      <IconButton
        label="发送"
        icon={<ArrowUp />}
        disabled={!text.trim()}
        isBusy={isSending}
        onClick={() => void send()}
      />
      <IconButton label="关闭" icon={<X />} onClick={onClose} />
    </div>
  );
}
