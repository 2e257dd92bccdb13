/*
 * Puts the session's task graph behind a button and a side sheet. The two share openedGraphAtom:
 * the button writes its session id there, and the sheet is open while that id equals its own. The
 * sheet also owns a refresh counter, raised by the refresh button, by a finished look back and by
 * a retry inside the graph, and passes it down to cause a new read.
 */
import type { TaskGraphSummary } from "@riziro/shared/messages";
import { useAtom, useSetAtom } from "jotai";
import { RefreshCw, Workflow } from "lucide-react";
import { lazy, Suspense, useEffect, useState } from "react";
import { remembered } from "../../../lib/remembered";
import { Button } from "../../../ui/button";
import { Sheet } from "../../../ui/sheet";
import { ToolChip } from "../../composer/toolbar/tool-chip";
import { LookBackButton } from "./look-back-button";
import { openedGraphAtom } from "./use-task-graph";

/**
 * The graph's module is fetched when it is first rendered. The Suspense around it has no fallback,
 * so its place stays empty until then.
 */
const TaskGraph = lazy(() => import("./task-graph"));

const widthAtom = remembered("riziro-task-graph-width", 720);

/** In the row of tools: how far the session's plan has come. */
export function TaskGraphButton({ sessionId, summary }: { sessionId: string; summary: TaskGraphSummary }) {
  const open = useSetAtom(openedGraphAtom);
  const { totalTasks, statusCounts } = summary;
  // A status that has no count is taken as zero.
  const { completed = 0, in_progress: working = 0 } = statusCounts;
  const label = `任务图 · ${completed}/${totalTasks}`;
  // Work in progress outranks completion: 5 of 5 completed with none running reads as finished,
  // while one running task makes it in progress.
  const state = working > 0 ? "进行中" : completed === totalTasks ? "完成" : "";
  return (
    <ToolChip
      icon={<Workflow />}
      label={label}
      tooltip={`${label} · ${state}`}
      aria-haspopup="dialog"
      onClick={() => open(sessionId)}
    >
      <span className="tabular-nums">
        {completed}/{totalTasks}
      </span>
    </ToolChip>
  );
}

export function TaskGraphSheet({ sessionId }: { sessionId: string }) {
  const [openedId, setOpenedId] = useAtom(openedGraphAtom);
  const [width, setWidth] = useAtom(widthAtom);
  // The number itself has no meaning to the graph's reader; what matters is that each request
  // changes it, so that an effect depending on it runs again.
  const [refreshes, setRefreshes] = useState(0);
  const close = () => setOpenedId(null);
  const refresh = () => setRefreshes((count) => count + 1);
  // When the sheet unmounts or moves to another session, it closes the graph it stood for. The
  // comparison keeps it from closing one that was meanwhile opened for a different session;
  // without the cleanup, coming back would find the sheet open again.
  useEffect(() => () => setOpenedId((id) => (id === sessionId ? null : id)), [sessionId, setOpenedId]);
  return (
    <Sheet
      isOpen={openedId === sessionId}
      onClose={close}
      icon={<Workflow aria-hidden />}
      title="任务图"
      description="从左到右是主线，实线表示先后，虚线表示从哪里分出。点一个任务可以查看它，并把意见告诉 Agent。"
      width={width}
      onWidthChange={setWidth}
    >
      <Suspense>
        <TaskGraph sessionId={sessionId} refreshes={refreshes} onRefresh={refresh} onLeave={close} />
      </Suspense>
      <span className="absolute top-3 right-11 flex">
        <LookBackButton sessionId={sessionId} onDone={refresh} />
        <Button kind="quiet" size="small" icon={<RefreshCw />} title="从会话记录重新读取任务图" onClick={refresh}>
          刷新
        </Button>
      </span>
    </Sheet>
  );
}
