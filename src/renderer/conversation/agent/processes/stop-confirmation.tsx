/*
 * Asks before a background process is ended, then ends it through one of two host calls, depending
 * on whether it is a task or a service. Success reports itself and closes the dialog; a failure
 * throws before `onClose`, so the dialog stays open for another try or a cancel.
 */
import type { SessionProcess } from "@riziro/shared/messages";
import { useRef } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { focusHome } from "../../../state/keys";
import { Confirmation } from "../../../ui/confirmation";

interface StopConfirmationProps {
  sessionId: string;
  process: SessionProcess;
  onClose(): void;
}

export function StopConfirmation({ sessionId, process, onClose }: StopConfirmationProps) {
  const { pid, startTime, command, task } = process;
  // Undefined for a service even if it has a task. This one value picks both the host call and all
  // the wording.
  const awaited = process.isService ? undefined : task;
  const isStopped = useRef(false);
  const stop = useAction(awaited ? "停止后台任务失败" : "停止服务失败", async () => {
    if (awaited) {
      await desktopAPI.stopTask({ sessionId, taskId: awaited.id, type: "shell" });
      toast.success("后台任务已停止");
    } else {
      // A system can reuse a pid, so the start time goes along to tell which process is meant.
      const { ok, message } = await desktopAPI.killProcess({ sessionId, pid, startTime });
      // A refusal comes back as a value; throwing makes it a failure for `useAction` and skips the
      // success message.
      if (!ok) throw new Error(message);
      toast.success("服务已停止", { description: message });
    }
    // Set before closing, because `onClosed` reads it. After a cancel it is still false, and focus
    // moves only if nothing else has it.
    isStopped.current = true;
    onClose();
  });
  return (
    <Confirmation
      isOpen
      tone="danger"
      title={awaited ? "停止后台任务？" : "停止服务？"}
      description={
        <>
          {awaited
            ? awaited.intent || `将请求 Runtime 停止 Shell 任务 ${awaited.id}。`
            : "它启动的所有进程会一起结束。"}
          <code className="mt-2 line-clamp-4 font-mono text-caption">{command}</code>
        </>
      }
      confirmLabel={awaited ? "停止任务" : "停止服务"}
      isBusy={stop.isBusy}
      onConfirm={stop.run}
      onCancel={onClose}
      // The button that opened this goes with its row.
      onClosed={() => (isStopped.current || document.activeElement === document.body) && focusHome()}
    />
  );
}
