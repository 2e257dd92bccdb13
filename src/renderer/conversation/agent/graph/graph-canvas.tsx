/*
 * Draws a session's task graph on a canvas that can be dragged and zoomed, with the edges as SVG
 * paths and the task cards above them. Both use the coordinates of layoutTaskGraph under one
 * transformed parent, so they move and scale together. A card's badge comes from its worker's live
 * status or else from the harness. The graph needs at least one task, because the card to start
 * from is taken without a check.
 */
import type { HarnessTaskView, TaskGraph } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { LocateFixed } from "lucide-react";
import { useMemo, useRef } from "react";
import { isAtWork, workingSessionsAtom, type SessionStatus } from "../../../state/agents";
import { IconButton } from "../../../ui/icon-button";
import { centredOn, overview, showing, type Size } from "../../canvas/canvas-view";
import { useCanvasView } from "../../canvas/use-canvas-view";
import { ZoomControls } from "../../canvas/zoom-controls";
import { CARD, layoutTaskGraph, type PlacedTask } from "./graph-layout";
import { TaskCard } from "./task-card";
import { describeTaskHarnessState, type HarnessState } from "./task-look";

interface GraphCanvasProps {
  sessionId: string;
  graph: TaskGraph;
  harness: HarnessTaskView | null;
  room: Size;
  selectedId: string | undefined;
  /**
   * Gives undefined for a task that no session works on; the card then does not count as
   * delegated.
   */
  workerOf(taskId: string): AgentSessionRecord | undefined;
  onSelect(taskId: string | undefined): void;
}

/**
 * Only these two statuses speak for the worker; any other finds nothing here, and the card falls
 * back to the harness badge.
 */
const workerBadges: Partial<Record<SessionStatus, HarnessState["badge"]>> = {
  blocked: { label: "等待你的答复", tone: "warning" },
  idle: { label: "等待开始", tone: "neutral" },
};
/**
 * With cards of 216 by 92, one at (24, 24) has its middle at (132, 70).
 */
const middleOf = ({ x, y }: PlacedTask) => ({ x: x + CARD.width / 2, y: y + CARD.height / 2 });

export function GraphCanvas({ sessionId, graph, harness, room, selectedId, workerOf, onSelect }: GraphCanvasProps) {
  const canvas = useRef<HTMLDivElement>(null);
  const statuses = useAtomValue(workingSessionsAtom);
  // Kept until the graph object changes, so that dragging, zooming and selecting do not lay it out
  // again.
  const layout = useMemo(() => layoutTaskGraph(graph), [graph]);
  // The first task in progress in the order of placement, where the main line comes first; without
  // one, the first card placed.
  const current = layout.positions.find(({ id }) => graph.nodes[id]?.status === "in_progress") ?? layout.positions[0]!;
  const { view, change, zoom, dragHandlers } = useCanvasView({
    savedAs: `riziro-task-graph-view:${sessionId}`,
    canvas,
    drawing: layout,
    room,
    start: middleOf(current),
    isStartWanted: false,
    placed: overview,
  });
  const { unlinkedLane: lane } = layout;
  // A click on a card bubbles up to the canvas as well, so the selection is cleared only when no
  // element with data-task-id encloses the target.
  return (
    <>
      <div
        ref={canvas}
        {...dragHandlers}
        onClick={({ target }) => !(target as Element).closest("[data-task-id]") && onSelect(undefined)}
        className="absolute inset-0 cursor-grab touch-none overflow-hidden active:cursor-grabbing"
      >
        <div
          className="absolute top-0 left-0 origin-top-left"
          style={{ transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})` }}
        >
          <svg aria-hidden width={layout.width} height={layout.height} className="absolute top-0 left-0">
            {layout.edges.map(({ from, to, isFork, path }) => (
              <path
                key={`${from} ${to} ${isFork}`}
                d={path}
                strokeWidth={1.5}
                strokeDasharray={isFork ? "4 4" : undefined}
                className={`fill-none ${[from, to].includes(selectedId ?? "") ? "stroke-ring" : "stroke-line"}`}
              />
            ))}
          </svg>
          {lane && (
            <p
              className="absolute text-caption whitespace-nowrap text-muted-foreground"
              style={{ left: lane.x, top: lane.y }}
            >
              未关联的任务 {lane.count}
            </p>
          )}
          {layout.positions.map((place) => {
            // The positions are made from the nodes of this same graph, so the task is there.
            const task = graph.nodes[place.id]!;
            const worker = workerOf(place.id);
            // A worker at work without an entry in the map counts as idle and reads 等待开始. One no
            // longer at work gives false, and the harness decides.
            const workerBadge = worker && isAtWork(worker) && workerBadges[statuses.get(worker.id) ?? "idle"];
            return (
              <TaskCard
                key={place.id}
                task={task}
                place={place}
                badge={workerBadge || describeTaskHarnessState(task, harness).badge}
                isDelegated={worker !== undefined}
                isSelected={place.id === selectedId}
                onSelect={onSelect}
                onFocus={(focused) => change((before) => showing(before, middleOf(focused), room))}
              />
            );
          })}
        </div>
      </div>
      <ZoomControls scale={view.scale} onZoom={zoom}>
        <IconButton
          label="回到进行中的任务"
          icon={<LocateFixed />}
          onClick={() => change(() => centredOn(middleOf(current), layout, room))}
        />
      </ZoomControls>
    </>
  );
}
