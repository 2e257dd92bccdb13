/*
 * Draws a single turn, and the line from its parent, as SVG at the coordinates the layout has set.
 * Neither part holds state or listens to events; the marks on the elements tell the canvas what
 * was hit. Both are memoised, and panning or zooming changes just the group around them, so turns
 * that stay in the drawing are not rendered again.
 */
import { memo } from "react";
import { canCollapse, GAP, LEVEL_HEIGHT, RADIUS, type PlacedTurn } from "./tree-layout";

/**
 * Colours repeat after five lanes: lane 7 takes the same one as lane 2.
 */
const LANES = 5;
const laneColour = ({ turn }: PlacedTurn) => `hsl(var(--lane-${turn.lane % LANES}))`;

/**
 * The canvas uses this id for aria-activedescendant and to find the element of a turn reached by
 * key, so all three must agree.
 */
export const elementIdOf = ({ turn }: PlacedTurn) => `turn-${turn.userId}`;

interface TreeNodeProps {
  node: PlacedTurn;
  /** The first words of its question. */
  preview: string;
  /** The keys act on it. */
  isCurrent: boolean;
}

/** The canvas hears the pointer for all turns, and knows them by their marks. */
export const TreeNode = memo(function TreeNode({ node, preview, isCurrent }: TreeNodeProps) {
  const { userId, order, isActive, isActiveTail } = node.turn;
  const number = String(order + 1);
  // The color attribute feeds the classes that use the current colour. The outer transparent
  // circle widens the area that answers the pointer. The words begin 28 right of the centre and
  // are 112 wide, so they end at 140, before a neighbouring circle that starts at 150.
  return (
    <g
      id={elementIdOf(node)}
      role="treeitem"
      aria-label={`第 ${number} 轮：${preview}`}
      aria-level={node.depth + 1}
      aria-selected={isActive}
      aria-current={isActiveTail || undefined}
      aria-expanded={canCollapse(node) ? !node.isCollapsed : undefined}
      data-node-id={userId}
      transform={`translate(${node.x} ${node.y})`}
      color={laneColour(node)}
      textAnchor="middle"
      dominantBaseline="central"
      className="group/turn cursor-pointer text-caption *:transition-colors"
    >
      <circle
        r={RADIUS + 4}
        strokeWidth={2}
        className={`fill-transparent ${isActiveTail ? "stroke-current/35" : ""}`}
      />
      {isCurrent && (
        <circle r={RADIUS + 7} strokeWidth={2} className="fill-none group-focus-visible/tree:stroke-ring" />
      )}
      <circle
        r={RADIUS}
        strokeWidth={2}
        className={`group-hover/turn:stroke-ring ${isActiveTail ? "fill-current" : "fill-popover"} ${isActive ? "stroke-current" : "stroke-line"}`}
      />
      <text className={`font-bold tabular-nums ${isActiveTail ? "fill-popover" : "fill-current"}`}>{number}</text>
      <foreignObject x={RADIUS + 10} y={-RADIUS / 2} width={GAP - 20} height={RADIUS}>
        <p className={`truncate ${isActive ? "text-foreground" : "text-muted-foreground"}`}>{preview}</p>
      </foreignObject>
      {canCollapse(node) && (
        <g data-collapse-toggle transform={`translate(${0.78 * RADIUS} ${-0.78 * RADIUS})`} className="group/toggle">
          <circle r={8} className="fill-popover stroke-line group-hover/toggle:fill-muted" />
          <path
            d={node.isCollapsed ? "M-4 0h8M0-4v8" : "M-4 0h8"}
            strokeWidth={1.5}
            className="stroke-muted-foreground"
          />
        </g>
      )}
    </g>
  );
});

/** The line from a turn up to the one that it follows. */
export const TreeEdge = memo(function TreeEdge({ from, to }: { from: PlacedTurn; to: PlacedTurn }) {
  // Half a level below the parent. For a parent at y 48 it is 82, and the curve runs from 66 to
  // 98, from rim to rim.
  const middle = from.y + LEVEL_HEIGHT / 2;
  return (
    <path
      d={`M${from.x} ${from.y + RADIUS}C${from.x} ${middle + 8} ${to.x} ${middle - 8} ${to.x} ${to.y - RADIUS}`}
      color={laneColour(to)}
      strokeWidth={to.turn.isActive ? 2 : 1.5}
      className={`fill-none ${to.turn.isActive ? "stroke-current" : "stroke-line"}`}
    />
  );
});
