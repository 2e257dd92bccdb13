/*
 * Gives each visible turn a place in the drawing and answers where a key leads from one turn to
 * another. The layout runs in two passes: forwards to link children, depths and folds, then
 * backwards to centre parents. It needs turns in which parents precede their children, and keeps
 * that order in its result.
 */
import type { ConversationTurn } from "./turns";

export const RADIUS = 18;
/** Room for the first words of a question beside its circle. */
export const GAP = 132;
export const LEVEL_HEIGHT = 68;
const MARGIN = 48;

export interface PlacedTurn {
  turn: ConversationTurn;
  x: number;
  y: number;
  depth: number;
  parent?: PlacedTurn;
  /** Those that are drawn. */
  children: PlacedTurn[];
  isCollapsed: boolean;
}

export interface TreeLayout {
  /** Each before its children. */
  nodes: PlacedTurn[];
  width: number;
  height: number;
}

/** The ends of the branches stand side by side, and every other turn in the middle above its children. */
export function layoutConversationTree(
  turns: readonly ConversationTurn[],
  collapsedIds: ReadonlySet<string> = new Set(),
): TreeLayout {
  const placed = new Map<string | undefined, PlacedTurn>();
  for (const turn of turns) {
    const parent = placed.get(turn.parentUserId);
    // Set when a child turns up, so a collapsed id without children leaves its turn unmarked.
    if (parent && collapsedIds.has(parent.turn.userId)) parent.isCollapsed = true;
    // Deeper descendants drop out too, because their own parent was never placed.
    if (turn.parentUserId !== undefined && (!parent || parent.isCollapsed)) continue;
    const depth = parent ? parent.depth + 1 : 0;
    const node = { turn, x: 0, y: MARGIN + depth * LEVEL_HEIGHT, depth, parent, children: [], isCollapsed: false };
    parent?.children.push(node);
    placed.set(turn.userId, node);
  }

  const nodes = [...placed.values()];
  let left = MARGIN;
  let lowest = 0;
  for (const node of nodes.filter(({ children }) => children.length === 0)) {
    node.x = left + RADIUS;
    // Ends of branches stand 168 apart (2 * 18 + 132): the first at x 66, the next at 234.
    left += 2 * RADIUS + GAP;
    lowest = Math.max(lowest, node.y);
  }
  // Backwards, so that children have their x before the parent asks for it. Children at 66 and 234
  // put it at 150.
  for (const node of nodes.toReversed()) {
    if (node.children.length > 0) node.x = (node.children[0]!.x + node.children.at(-1)!.x) / 2;
  }
  return { nodes, width: left, height: lowest + MARGIN };
}

export const canCollapse = ({ children, isCollapsed }: PlacedTurn) => isCollapsed || children.length > 0;

const PAGE = 10;

/** Where a key leads from a turn; undefined when it is no key that moves. */
export function turnAfterKey({ nodes }: TreeLayout, from: PlacedTurn, key: string): PlacedTurn | undefined {
  const up = (node: PlacedTurn) => node.parent;
  // Prefers the branch shown in the main view over the first child.
  const down = ({ children }: PlacedTurn) => children.find(({ turn }) => turn.isActive) ?? children[0];
  function walk(step: (node: PlacedTurn) => PlacedTurn | undefined, count: number): PlacedTurn {
    let node = from;
    // Stops where no step is left, which is what ends Home and End, whose count is Infinity.
    for (let next = step(node); next && count > 0; next = step(node), count--) node = next;
    return node;
  }
  const level = nodes.filter(({ depth }) => depth === from.depth);
  switch (key) {
    case "ArrowUp":
      return walk(up, 1);
    case "ArrowDown":
      return walk(down, 1);
    case "PageUp":
      return walk(up, PAGE);
    case "PageDown":
      return walk(down, PAGE);
    case "Home":
      return walk(up, Infinity);
    case "End":
      return walk(down, Infinity);
    case "ArrowLeft":
      // Before the first turn the index is -1, which yields undefined and so the turn itself.
      return level[level.indexOf(from) - 1] ?? from;
    case "ArrowRight":
      return level[level.indexOf(from) + 1] ?? from;
    default:
      return undefined;
  }
}
