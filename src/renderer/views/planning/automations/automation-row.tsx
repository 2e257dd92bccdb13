/*
 * Shows one scheduled task as a row that can be edited, run, paused or deleted. What it shows is
 * worked out from the automation it is given; the row keeps no copy of its own, so a change
 * appears when the parent passes a new one. Running and enabling first check that the task has
 * what it needs, and otherwise lead to the editor. Deleting is left wholly to the parent.
 */
import { shortened } from "@riziro/shared";
import type { Automation } from "@riziro/shared/messages";
import { Pause, Play, Power, Trash2 } from "lucide-react";
import { useId } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { Badge } from "../../../ui/badge";
import { IconButton } from "../../../ui/icon-button";
import { Tooltip } from "../../../ui/tooltip";
import { runNow } from "./run-now";
import { isRunning, stateOf, summarizeAutomationSchedule } from "./schedule-text";

interface AutomationRowProps {
  automation: Automation;
  /**
   * Undefined shows no badge.
   */
  presetName: string | undefined;
  onEdit(): void;
  onDelete(): void;
}

/**
 * Length to which the prompt is shortened, to keep it to a glance.
 */
const PROMPT_LENGTH = 60;

export function AutomationRow({ automation, presetName, onEdit, onDelete }: AutomationRowProps) {
  // A task without a count of failures is taken as having none, and so gets no failure badge.
  const { id, name, prompt, active, channelId, workspaceId, consecutiveFailures = 0, dispatchBlockReason } = automation;
  // A missing time counts as 0, which lies in the past. A one-time task without a time is
  // therefore sent to the editor when it is enabled.
  const { scheduleType, scheduledAt = 0, runCount } = automation;
  const { summary, detail } = summarizeAutomationSchedule(automation);
  const state = stateOf(automation);
  const isOnce = scheduleType === "once";
  // The name button is described by these three parts, whose ids must differ between rows.
  const [marksId, taskId, timesId] = [useId(), useId(), useId()];
  // More than a question: where the channel or the workspace is missing, it also tells the person
  // and opens the editor. Callers only have to stop on false.
  function isReady(): boolean {
    if (channelId && workspaceId) return true;
    toast.error("请先为该任务配置模型与工作区");
    onEdit();
    return false;
  }
  // Running by hand does not ask whether the task is active, so a paused one can be tried too.
  const run = useAction("运行失败", async () => {
    if (!isReady()) return;
    await runNow(id, name);
  });
  // Pausing needs no checks, so a task that lacks its channel can still be stopped. Both checks
  // apply to enabling alone.
  const toggle = useAction("操作失败", async () => {
    if (!active && !isReady()) return;
    // A one-time task set for 09:00 and enabled at 09:05 has no run ahead of it. The person is
    // told why, and the editor opens instead of the host being asked.
    if (!active && isOnce && scheduledAt <= Date.now()) {
      toast.info(`这个任务${state === "completed" ? "已经运行过" : "的时间已经过去"}，请先设置新的时间`);
      return onEdit();
    }
    // active is still the value from before the click, here and in the message: a paused task
    // sends true and then reports that it was enabled.
    await desktopAPI.toggleAutomation(id, !active);
    toast.success(active ? "已暂停" : "已启用");
  });
  // The name button stretches over the whole row through its after layer, so a click anywhere
  // edits; whatever needs its own pointer events is raised above it with z-10. Hover or focus
  // swaps the times for the run and delete buttons. A block reason sits in a tooltip while the
  // task is active, but takes the prompt's place when it is paused.
  return (
    <li className="group relative flex items-center gap-3 rounded-md px-3 py-2.5 transition-colors hover:bg-hover">
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <span className="flex items-center gap-1.5">
          <button
            type="button"
            onClick={onEdit}
            // What others see beside it, though the times give way to buttons under the focus.
            aria-describedby={`${marksId} ${timesId} ${taskId}`}
            className="min-w-0 truncate text-left text-body font-medium after:absolute after:inset-0 after:rounded-md"
          >
            {name}
          </button>
          <span id={marksId} className="contents">
            {presetName && <Badge>{presetName}</Badge>}
            {isRunning(automation) && <Badge tone="primary">运行中</Badge>}
            {active && dispatchBlockReason && (
              <Tooltip text={dispatchBlockReason}>
                <span className="z-10 flex">
                  <Badge tone="warning">受阻</Badge>
                </span>
              </Tooltip>
            )}
            {consecutiveFailures > 0 && <Badge tone="danger">最近失败</Badge>}
          </span>
        </span>
        {!active && dispatchBlockReason ? (
          <span id={taskId} className="truncate text-caption text-warning">
            {dispatchBlockReason}
          </span>
        ) : (
          <span id={taskId} className="truncate text-caption text-muted-foreground">
            {shortened(prompt, PROMPT_LENGTH)}
          </span>
        )}
      </div>
      <Tooltip text={active ? detail : undefined}>
        <span
          id={timesId}
          className="z-10 text-caption text-muted-foreground tabular-nums group-focus-within:hidden group-hover:hidden"
        >
          {state === "active" || isOnce ? summary : state === "paused" ? "已暂停" : `运行了 ${runCount} 次`}
        </span>
      </Tooltip>
      <span className="z-10 hidden gap-1 group-focus-within:flex group-hover:flex">
        <IconButton
          label={`立即运行 ${name}`}
          tooltip="立即运行一次"
          icon={<Play />}
          isBusy={run.isBusy}
          onClick={() => run.run()}
        />
        <IconButton label={`删除 ${name}`} tooltip="删除任务" tone="danger" icon={<Trash2 />} onClick={onDelete} />
      </span>
      <span className="z-10">
        <IconButton
          label={`${active ? "暂停" : "启用"} ${name}`}
          tooltip={active ? "暂停任务：从当前开始不再继续后续自动处理" : "启用任务"}
          icon={active ? <Pause /> : <Power />}
          isBusy={toggle.isBusy}
          onClick={() => toggle.run()}
        />
      </span>
    </li>
  );
}
