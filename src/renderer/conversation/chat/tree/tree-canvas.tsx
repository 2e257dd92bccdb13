/*
 * Draws the laid-out tree as SVG and turns pointer, keyboard and menu input into selection,
 * panning, zooming and the callbacks of its owner. Input first settles which turn is current;
 * switching, folding and deleting then act on that turn. One listener on the canvas serves all
 * turns, which are found again through their data-node-id. The view shifts and scales a single
 * group, and turns far outside it are not drawn, except the current one. A hover card follows the
 * pointer or the keyboard, each through its own id beside the current one.
 */
import type { BranchTreeSnapshot } from "@riziro/shared/messages";
import { ChevronsDownUp, ChevronsUpDown, GitBranch, LocateFixed, Trash2 } from "lucide-react";
import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent } from "react";
import { messagePreview } from "../../../timeline/one-line/message-preview";
import { useHoverPanel } from "../../../ui/hover-panel";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, MenuDivider, MenuItem } from "../../../ui/menu";
import { ZOOM_STEP, ZoomControls } from "../../canvas/zoom-controls";
import { canCollapse, GAP, LEVEL_HEIGHT, turnAfterKey, type PlacedTurn, type TreeLayout } from "./tree-layout";
import { elementIdOf, TreeEdge, TreeNode } from "./tree-node";
import { centredOn, showing, type Size, type CanvasView } from "../../canvas/canvas-view";
import { TurnCard } from "./turn-card";
import type { ConversationTurn } from "./turns";
import { useCanvasView } from "../../canvas/use-canvas-view";

const PAN_STEP = 80;
/**
 * These shift the drawing, not the window onto it: ArrowLeft pushes the drawing 80 to the right,
 * which uncovers what lies on the left.
 */
const panKeys: Readonly<Record<string, [right: number, down: number]>> = {
  ArrowLeft: [PAN_STEP, 0],
  ArrowRight: [-PAN_STEP, 0],
  ArrowUp: [0, PAN_STEP],
  ArrowDown: [0, -PAN_STEP],
};

interface TreeCanvasProps {
  conversationId: string;
  tree: BranchTreeSnapshot;
  /** Holds at least one turn. */
  layout: TreeLayout;
  room: Size;
  /** The question to begin at. */
  wantedId?: string;
  onSwitch(turn: ConversationTurn): void;
  onToggleCollapse(userId: string): void;
  onDelete(userId: string): void;
}

/** Draws the turns that are in sight. It is one stop for the Tab key; inside it the arrows lead from turn to turn. */
export function TreeCanvas({ conversationId, tree, layout, room, wantedId, ...actions }: TreeCanvasProps) {
  const { onSwitch, onToggleCollapse, onDelete } = actions;
  const canvas = useRef<HTMLDivElement>(null);
  // wantedId is read on the first render only. A later change of the prop does not move the
  // selection.
  const [currentId, setCurrentId] = useState(wantedId);
  const [cardId, setCardId] = useState<string>();
  // Gives undefined for a turn that is folded away or deleted, since the layout holds the drawn
  // turns alone.
  const nodeOf = (id: string | undefined) => layout.nodes.find(({ turn }) => turn.userId === id);
  // Parents come before children in nodes, so the last active one is the deepest that is drawn. If
  // q1 and q2 are active and q1 is collapsed, this is q1. With no active turn drawn it falls back
  // to the first.
  const tail = layout.nodes.findLast(({ turn }) => turn.isActive) ?? layout.nodes[0]!;
  // The remembered id may no longer be drawn after a fold or a deletion; the tail then takes over,
  // so the keys and the menu have a turn to act on.
  const current = nodeOf(currentId) ?? tail;
  const { view, change, pan, zoom, dragHandlers } = useCanvasView({
    savedAs: `riziro-tree-view:${conversationId}`,
    canvas,
    drawing: layout,
    room,
    start: current,
    isStartWanted: wantedId !== undefined,
  });
  // A card goes away with its turn, because a turn that is not drawn yields nothing here.
  const cardTurn = nodeOf(cardId)?.turn;
  const { hover, panel } = useHoverPanel(
    { label: "这一轮的内容", side: "left", openDelayMs: 150, isPassive: true },
    cardTurn && <TurnCard key={cardId} conversationId={conversationId} tree={tree} turn={cardTurn} />,
  );
  useEffect(() => {
    const takeFocus = () => canvas.current?.focus();
    takeFocus();
    // The sheet catches the focus when a button in it goes away, and has no use for it.
    const sheet = canvas.current?.closest("[role=dialog]");
    // A focus event does not bubble, so this hears the sheet itself being focused and not its
    // children. Focusing the canvas from here therefore does not call it again.
    sheet?.addEventListener("focus", takeFocus);
    return () => sheet?.removeEventListener("focus", takeFocus);
  }, []);

  // The target is usually a circle or a text inside a turn; closest climbs to the group that bears
  // the id.
  const elementAt = ({ target }: MouseEvent) => (target as Element).closest<SVGElement>("[data-node-id]");
  // Makes the turn under the pointer current and also returns it, since the new state is not
  // readable before the next render.
  function pick(event: MouseEvent): PlacedTurn | undefined {
    const node = nodeOf(elementAt(event)?.dataset.nodeId);
    if (node) setCurrentId(node.turn.userId);
    return node;
  }
  function moveTo(node: PlacedTurn) {
    setCurrentId(node.turn.userId);
    setCardId(node.turn.userId);
    change((before) => showing(before, node, room));
    // The element is looked up inside the function because a turn that was out of sight may not be
    // in the document until the next render.
    hover.focus(() => levelOf(document.getElementById(elementIdOf(node))));
  }
  function locate() {
    setCurrentId(tail.turn.userId);
    change(() => centredOn(tail, layout, room));
  }
  function onKeyDown(event: KeyboardEvent) {
    // Leaves combinations with these keys to the browser and the app. Shift stays, as it turns the
    // arrows into panning.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { turn } = current;
    const step = event.shiftKey && panKeys[event.key];
    // At the end of a row or branch this is the current turn itself, not undefined, so the key
    // still counts as handled.
    const next = turnAfterKey(layout, current, event.key);
    // Panning must be asked first: with Shift and an arrow, next is set as well and would move the
    // selection.
    if (step) pan(...step);
    else if (next) moveTo(next);
    else if (event.key === "Enter") onSwitch(turn);
    else if (event.key === " ") onToggleCollapse(turn.userId);
    else if (event.key === "Delete" || event.key === "Backspace") onDelete(turn.userId);
    else if (event.key === "+" || event.key === "=") zoom(ZOOM_STEP);
    else if (event.key === "-") zoom(1 / ZOOM_STEP);
    else if (event.key === "0") locate();
    else return;
    // Reached by handled keys alone, so Tab keeps its usual effect while arrows and space do not
    // scroll.
    event.preventDefault();
    // A plain move keeps the card, which moveTo has just put beside the new turn.
    if (step || !next) hover.dismiss();
  }

  const { nodes, edges } = inSight(layout, view, room);
  const drawing = (
    <div
      ref={canvas}
      role="tree"
      aria-label="对话轮次"
      aria-activedescendant={elementIdOf(current)}
      tabIndex={0}
      {...dragHandlers}
      onKeyDown={onKeyDown}
      onClick={(event) => {
        // A click on the bare canvas finds no turn and changes nothing.
        const turn = pick(event)?.turn;
        if (!turn) return;
        // The toggle lies inside its turn, so it must be tested before the click is taken as a
        // switch.
        if ((event.target as Element).closest("[data-collapse-toggle]")) onToggleCollapse(turn.userId);
        else onSwitch(turn);
      }}
      // The menu key has no place, and means the current turn.
      onContextMenu={(event) => !pick(event) && event.button === 2 && event.preventDefault()}
      onPointerOver={(event) => {
        const element = elementAt(event);
        // Over the bare canvas there is no turn to describe, so the card is let go.
        if (!element) return hover.leave();
        setCardId(element.dataset.nodeId);
        hover.enter(() => levelOf(element), event);
      }}
      onPointerLeave={hover.leave}
      onPointerDownCapture={hover.dismiss}
      onBlur={hover.dismiss}
      className="group/tree absolute inset-0 cursor-grab touch-none outline-none active:cursor-grabbing"
    >
      <svg role="none" className="size-full">
        <g transform={`translate(${view.x} ${view.y}) scale(${view.scale})`}>
          {edges.map((node) => (
            <TreeEdge key={node.turn.userId} from={node.parent!} to={node} />
          ))}
          {(nodes.includes(current) ? nodes : [...nodes, current]).map((node) => {
            const { role, preview } = tree.nodes[node.turn.userId]!;
            return (
              <TreeNode
                key={node.turn.userId}
                node={node}
                preview={messagePreview({ role, content: preview }) || "(空消息)"}
                isCurrent={node === current}
              />
            );
          })}
        </g>
      </svg>
    </div>
  );

  return (
    <>
      <ContextMenu trigger={drawing}>
        <MenuItem icon={<GitBranch />} keys="Enter" onSelect={() => onSwitch(current.turn)}>
          切换到这一轮
        </MenuItem>
        <MenuItem
          icon={current.isCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
          keys="Space"
          disabled={!canCollapse(current)}
          onSelect={() => onToggleCollapse(current.turn.userId)}
        >
          {current.isCollapsed ? "展开后续" : "折叠后续"}
        </MenuItem>
        <MenuDivider />
        <MenuItem icon={<Trash2 />} keys="Delete" tone="danger" onSelect={() => onDelete(current.turn.userId)}>
          删除这一轮及后续
        </MenuItem>
      </ContextMenu>
      <ZoomControls scale={view.scale} onZoom={zoom}>
        <IconButton label="回到当前轮次" tooltip="回到当前轮次（0）" icon={<LocateFixed />} onClick={locate} />
      </ZoomControls>
      {panel}
    </>
  );
}

/** The card stands beside the whole canvas at the height of its turn: it must not hide the turns next to it. */
function levelOf(turn: Element | null) {
  const canvas = turn?.closest("svg");
  // An element that has left the drawing, for example after a fold, has no place to stand beside.
  if (!turn?.isConnected || !canvas) return undefined;
  const { left, width } = canvas.getBoundingClientRect();
  const { top, height } = turn.getBoundingClientRect();
  return new DOMRect(left, top, width, height);
}

/** The turns that reach into the canvas, and those whose line to their parent does. */
function inSight({ nodes }: TreeLayout, { scale, x, y }: CanvasView, room: Size) {
  // Turns the canvas edges back into drawing coordinates. With scale 2, x -100 and a width of 500
  // they are 50 and 300, widened to -150 and 368. The left side also gets GAP, because the
  // question's words reach to the right of their circle.
  const [left, right] = [-x / scale - GAP - LEVEL_HEIGHT, (room.width - x) / scale + LEVEL_HEIGHT];
  // A line spans one level, so a child up to one level below the canvas can still have its line in
  // sight.
  const [top, bottom] = [-y / scale - LEVEL_HEIGHT, (room.height - y) / scale + LEVEL_HEIGHT];
  // Height is tested once for both lists. Lines then compare the whole span between child and
  // parent, as one can cross the canvas with both ends outside it.
  const levels = nodes.filter((node) => node.y > top && node.y < bottom);
  return {
    nodes: levels.filter((node) => node.x > left && node.x < right),
    edges: levels.filter(({ x, parent }) => parent && Math.max(x, parent.x) > left && Math.min(x, parent.x) < right),
  };
}
