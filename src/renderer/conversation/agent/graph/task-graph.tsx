/*
 * Decides what the sheet shows of a session's graph: a failure, a loading notice, an empty state,
 * or the canvas with the details of the chosen task. useTaskGraph supplies the data, and
 * LoadedGraph takes over once a graph exists. There the selected id is the shared state: the
 * canvas sets it, and the details below appear for it and clear it on closing.
 */
import type { HarnessTaskView, TaskGraph as Graph } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { CircleAlert, Workflow } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { toast } from "../../../lib/toast";
import { useOpenSession } from "../../../state";
import { childrenAtomOf } from "../../../state/agents";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { StatusNotice } from "../../../ui/status-notice";
import { useRoom } from "../../canvas/use-room";
import { GraphCanvas } from "./graph-canvas";
import { TaskDetails } from "./task-details";
import { describeTaskHarnessState } from "./task-look";
import { useTaskGraph } from "./use-task-graph";

interface TaskGraphProps {
  sessionId: string;
  refreshes: number;
  onRefresh(): void;
  /** The person goes to another session from here. */
  onLeave(): void;
}

export default function TaskGraph({ sessionId, refreshes, onRefresh, onLeave }: TaskGraphProps) {
  const { loaded, failure } = useTaskGraph(sessionId, refreshes);
  // A graph is on screen but the latest read failed, so the old one stays visible.
  const isOutdated = failure !== undefined && loaded !== undefined;
  useEffect(() => {
    // While the person has asked for no refresh, the count is 0 and a failed reload in the
    // background raises no toast.
    if (isOutdated && refreshes > 0) toast.error("刷新失败，请稍后重试");
  }, [isOutdated, refreshes]);
  // The full error page is for the case with nothing to show. It must come before the loading
  // check, which would otherwise hide the failure behind an endless loading notice.
  if (failure !== undefined && !loaded) {
    const retry = <Button onClick={onRefresh}>重试</Button>;
    return <EmptyState icon={<CircleAlert />} title="加载失败" description={failure} action={retry} />;
  }
  if (!loaded) return <StatusNotice isLoading message="加载中…" />;
  if (!loaded.graph) return <EmptyState icon={<Workflow />} title="还没有任务" />;
  return <LoadedGraph sessionId={sessionId} onLeave={onLeave} graph={loaded.graph} harness={loaded.harness} />;
}

interface LoadedGraphProps extends Pick<TaskGraphProps, "sessionId" | "onLeave"> {
  graph: Graph;
  harness: HarnessTaskView | null;
}

function LoadedGraph({ sessionId, graph, harness, onLeave }: LoadedGraphProps) {
  const { room, measure } = useRoom();
  const openSession = useOpenSession();
  // The memo keeps one atom per session id across renders, whatever childrenAtomOf returns, so the
  // subscription is not renewed each time.
  const children = useAtomValue(useMemo(() => childrenAtomOf(sessionId), [sessionId]));
  const [selectedId, setSelectedId] = useState<string>();
  // Just the id is stored, and the node is looked up in the current graph. After a reload the
  // details show the new data, and they vanish if the task is gone.
  const selected = selectedId !== undefined ? graph.nodes[selectedId] : undefined;
  // A child made by delegation "7" belongs to the task with id "delegation:7"; tasks with other
  // kinds of id find no child.
  const workerOf = (taskId: string) => children.find((child) => taskId === `delegation:${child.sourceDelegationId}`);
  const worker = selected && workerOf(selected.id);

  function openWorker(): void {
    // Leaving comes first, which closes the sheet before the other session is opened.
    onLeave();
    // The assertions hold because openWorker is passed on only when a worker was found.
    void openSession("agent", worker!.id, worker!.title);
  }
  return (
    <>
      <div ref={measure} className="relative min-h-0 flex-1 bg-card">
        {room && (
          <GraphCanvas
            sessionId={sessionId}
            graph={graph}
            harness={harness}
            room={room}
            selectedId={selectedId}
            workerOf={workerOf}
            onSelect={setSelectedId}
          />
        )}
      </div>
      {selected && (
        <TaskDetails
          sessionId={sessionId}
          graph={graph}
          task={selected}
          harness={describeTaskHarnessState(selected, harness)}
          onOpenWorker={worker && openWorker}
          onClose={() => setSelectedId(undefined)}
        />
      )}
    </>
  );
}
