/*
 * Draws processes as chips in two strips, one for tasks and one for services. The handlers pass
 * unchanged from strip to chip to button, and each gets the whole process or a port back. `Strip`
 * renders nothing without chips, so an empty list leaves no label behind. Only task chips change
 * by themselves, through their running time.
 */
import type { SessionProcess } from "@riziro/shared/messages";
import { CircleStop, LoaderCircle, ScrollText, SquareTerminal } from "lucide-react";
import { gently } from "../../../lib/reduced-motion";
import { useElapsedSeconds } from "../../../timeline";
import { Badge } from "../../../ui/badge";
import { IconButton } from "../../../ui/icon-button";
import { formatTaskDuration, shortTaskId, withoutProgramFolder } from "./task-figures";
import { chip, chipBody, figure, Strip } from "./strip";

interface ProcessActions {
  /**
   * The whole process is handed over, because the receiver needs its task for the output, and its
   * pid and start time for stopping.
   */
  onOutput(process: SessionProcess): void;
  onStop(process: SessionProcess): void;
  /** Absent when the service runs on another computer. */
  onOpenPort?: ((port: number) => void) | undefined;
}
type StripProps = ProcessActions & { processes: SessionProcess[] };
type ChipProps = ProcessActions & { process: SessionProcess };

/**
 * Further ports are left out: of 3000, 3001, 3002 and 3003 a chip shows the first three.
 */
const MOST_SHOWN_PORTS = 3;

/** Work with an end, which the agent is waiting for. */
export function BackgroundTaskBar({ processes, ...actions }: StripProps) {
  return (
    <Strip label="运行中任务">
      {processes.map((process) => (
        <BackgroundTaskChip key={process.task?.id} process={process} {...actions} />
      ))}
    </Strip>
  );
}

/** What goes on until somebody ends it. */
export function ServiceRail({ processes, ...actions }: StripProps) {
  // A service may have no task, and is then keyed by its pid.
  return (
    <Strip label="运行中服务" className="service-rail">
      {processes.map((process) => (
        <ServiceChip key={process.task?.id ?? process.pid} process={process} {...actions} />
      ))}
    </Strip>
  );
}

function BackgroundTaskChip({ process, ...actions }: ChipProps) {
  // Requires a task: the chip's name, its id and the jump to the call in the conversation rest on
  // it.
  const { id, toolUseId, intent } = process.task!;
  // Counted from the start of the process, not from the mounting of the chip. `formatTaskDuration`
  // turns 45 into "45.0s" and 75 into "1m 15s".
  const seconds = useElapsedSeconds(true, process.startTime);

  /** A call that is folded away cannot be shown; its output can. */
  function reveal(): void {
    // Escaping keeps a quote or backslash in the id from breaking the selector. Null means that
    // the call is not in the page at present.
    const call = document.querySelector(`[data-tool-use-id="${CSS.escape(toolUseId)}"]`);
    if (call) call.scrollIntoView({ behavior: gently(), block: "center" });
    else actions.onOutput(process);
  }

  return (
    <li className={chip}>
      <button type="button" title={intent || "shell 任务"} onClick={reveal} className={chipBody}>
        <LoaderCircle aria-hidden className="size-3.5 shrink-0 text-primary motion-safe:animate-spin" />
        <SquareTerminal aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        <ProcessName process={process} />
        <span className={`${figure} max-sm:hidden`}>Shell {shortTaskId(id)}</span>
        {/* The buttons behind it stay where they are. */}
        <span className={`${figure} min-w-11 text-left`}>{formatTaskDuration(seconds)}</span>
      </button>
      <ChipButtons process={process} {...actions} />
    </li>
  );
}

function ServiceChip({ process, onOpenPort, ...actions }: ChipProps) {
  const { pid, command, ports } = process;
  // Ports are buttons only if `onOpenPort` was given; otherwise they are plain badges that still
  // tell the number.
  return (
    <li className={chip}>
      <span title={command} className="flex min-w-0 items-center gap-1.5 px-2">
        <span className="m-0.75 size-2 shrink-0 rounded-full bg-success" />
        <ProcessName process={process} />
        {ports.slice(0, MOST_SHOWN_PORTS).map((port) =>
          onOpenPort ? (
            <button
              key={port}
              type="button"
              title={`在内置浏览器中打开 localhost:${port}`}
              onClick={() => onOpenPort(port)}
              className="shrink-0 rounded-sm hover:underline"
            >
              <Badge tone="primary">端口 {port}</Badge>
            </button>
          ) : (
            <Badge key={port}>端口 {port}</Badge>
          ),
        )}
        <span className={`${figure} max-sm:hidden`}>PID {pid}</span>
      </span>
      <ChipButtons process={process} {...actions} />
    </li>
  );
}

function ProcessName({ process: { task, command } }: Pick<ChipProps, "process">) {
  // An empty intent counts as none. The command then stands in, in monospace and without the
  // program's folder: "/usr/bin/node server.js" becomes "node server.js".
  return (
    <span className={`max-w-64 truncate ${task?.intent ? "" : "font-mono text-caption"}`}>
      {task?.intent || withoutProgramFolder(command)}
    </span>
  );
}

function ChipButtons({ process, onOutput, onStop }: ChipProps) {
  // A service is labelled by its pid even when it has a task, matching how `StopConfirmation` ends
  // it. The output button depends on the task alone, so a service with a task has one too.
  const { task, pid, isService } = process;
  return (
    <>
      {task && (
        <IconButton
          size="small"
          label={`查看任务 ${shortTaskId(task.id)} 的输出`}
          tooltip="查看任务输出"
          icon={<ScrollText />}
          onClick={() => onOutput(process)}
        />
      )}
      <IconButton
        size="small"
        tone="danger"
        label={task && !isService ? `停止任务 ${shortTaskId(task.id)}` : `停止服务 ${pid}`}
        tooltip={isService ? "停止服务" : "停止任务"}
        icon={<CircleStop />}
        onClick={() => onStop(process)}
      />
    </>
  );
}
