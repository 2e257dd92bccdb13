/** Where the tasks of a session stand: its main line from left to right, and below each of its tasks what belongs there. */
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";

export const CARD = { width: 216, height: 92 };
const MARGIN = 24;
const MAIN_GAP = 56;
const BRANCH_GAP = 20;
const LANE_GAP = 40;
const LANE_HEADING = 28;
/** So many fit beside each other as the graph is first opened. */
const USUAL_COLUMNS = 3;

export interface PlacedTask {
  id: string;
  x: number;
  y: number;
}

interface Link {
  from: string;
  to: string;
  /** `to` is another way than `from`; otherwise it waits for it. */
  isFork: boolean;
}

interface DrawnEdge extends Link {
  /** As an SVG path. */
  path: string;
}

interface GraphLayout {
  positions: PlacedTask[];
  edges: DrawnEdge[];
  mainline: string[];
  /** Tasks that hang together with nothing on the main line. */
  unlinkedLane?: { x: number; y: number; count: number };
  width: number;
  height: number;
}

type Neighbours = ReadonlyMap<string, readonly string[]>;

const inOrder = ({ nodes }: TaskGraph): string[] =>
  Object.values(nodes)
    .sort((one, other) => one.createdAt - other.createdAt)
    .map(({ id }) => id);

export function collectTaskGraphEdges({ nodes, edges, forkEdges }: TaskGraph): Link[] {
  const links = [
    ...Object.values(nodes).flatMap(({ id, dependsOn, forkFrom }) => [
      ...dependsOn.map((from) => ({ from, to: id, isFork: false })),
      ...(forkFrom ? [{ from: forkFrom, to: id, isFork: true }] : []),
    ]),
    ...edges.map(({ from, to }) => ({ from: to, to: from, isFork: false })),
    ...forkEdges.map((edge) => ({ ...edge, isFork: true })),
  ].filter(({ from, to }) => from !== to && Object.hasOwn(nodes, from) && Object.hasOwn(nodes, to));
  const keyOf = ({ from, to, isFork }: Link) => JSON.stringify([from, to, isFork]);
  const unique = [...new Map(links.map((link) => [keyOf(link), link])).values()];
  const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
  return unique.sort(
    (one, other) => compare(one.from, other.from) || compare(one.to, other.to) || +one.isFork - +other.isFork,
  );
}

function neighbours(links: readonly Link[], from: "from" | "to"): Neighbours {
  const found = Map.groupBy(links, (link) => link[from]);
  return new Map([...found].map(([id, own]) => [id, own.map((link) => link[from === "from" ? "to" : "from"])]));
}

interface Chain {
  ids: string[];
  latest: number;
}

const isBetter = (one: Chain, other: Chain | undefined) =>
  !other || one.ids.length > other.ids.length || (one.ids.length === other.ids.length && one.latest > other.latest);

/** The longest chain of tasks that wait for each other, and among equals the one that has changed last. */
function pickTaskGraphMainline(graph: TaskGraph, children: Neighbours, parents: Neighbours): string[] {
  const chains = new Map<string, Chain>();
  const path = new Set<string>();

  /** Each task is gone through once, or a plan in which much depends on much would take for ever. */
  function chainFrom(id: string): Chain {
    const known = chains.get(id);
    if (known) return known;
    path.add(id);
    let best: Chain | undefined;
    for (const child of children.get(id) ?? []) {
      const chain = path.has(child) ? undefined : chainFrom(child);
      if (chain && isBetter(chain, best)) best = chain;
    }
    path.delete(id);
    const { updatedAt } = graph.nodes[id]!;
    const chain = { ids: [id, ...(best?.ids ?? [])], latest: Math.max(updatedAt, best?.latest ?? 0) };
    chains.set(id, chain);
    return chain;
  }

  const ids = inOrder(graph);
  const starts = ids.filter((id) => !parents.get(id)?.length);
  let best: Chain | undefined;
  for (const id of starts.length > 0 ? starts : ids) {
    const chain = chainFrom(id);
    if (isBetter(chain, best)) best = chain;
  }
  return best?.ids ?? [];
}

/** The task on the main line to which this one leads back in the fewest steps, and among those the last. */
function findMainlineAnchor(id: string, mainIndex: ReadonlyMap<string, number>, parents: Neighbours) {
  const seen = new Set([id]);
  let level = [id];
  for (let depth = 1; level.length > 0; depth++) {
    const next = level.flatMap((each) => parents.get(each) ?? []);
    const found = next.flatMap((each) => mainIndex.get(each) ?? []);
    if (found.length > 0) return { index: Math.max(...found), depth };
    level = [...new Set(next)].filter((each) => !seen.has(each));
    for (const each of level) seen.add(each);
  }
  return undefined;
}

function routeTaskGraphEdge(link: Link, positions: ReadonlyMap<string, PlacedTask>): DrawnEdge | undefined {
  const [from, to] = [positions.get(link.from), positions.get(link.to)];
  if (!from || !to) return undefined;
  const { width, height } = CARD;
  if (from.x === to.x && Math.abs(to.y - from.y) > height + BRANCH_GAP) {
    // Other tasks stand between them: the link goes around those, or it would seem to lead from one to the next.
    const [y1, y2] = [from.y + height / 2, to.y + height / 2];
    const side = from.x - MARGIN;
    return { ...link, path: `M${from.x} ${y1}C${side} ${y1} ${side} ${y2} ${to.x} ${y2}` };
  }
  if (Math.abs(to.y - from.y) > Math.abs(to.x - from.x)) {
    const [upper, lower] = from.y < to.y ? [from, to] : [to, from];
    const [x1, y1, x2, y2] = [upper.x + width / 2, upper.y + height, lower.x + width / 2, lower.y];
    const middle = (y1 + y2) / 2;
    return { ...link, path: `M${x1} ${y1}C${x1} ${middle} ${x2} ${middle} ${x2} ${y2}` };
  }
  const [left, right] = from.x < to.x ? [from, to] : [to, from];
  const [x1, y1, x2, y2] = [left.x + width, left.y + height / 2, right.x, right.y + height / 2];
  const middle = (x1 + x2) / 2;
  return { ...link, path: `M${x1} ${y1}C${middle} ${y1} ${middle} ${y2} ${x2} ${y2}` };
}

export function layoutTaskGraph(graph: TaskGraph): GraphLayout {
  const ids = inOrder(graph);
  if (ids.length === 0) return { positions: [], edges: [], mainline: [], width: 0, height: 0 };
  const links = collectTaskGraphEdges(graph);
  const dependencies = links.filter(({ isFork }) => !isFork);
  // Tasks that are just handed out side by side have no main line, and none of them stands before the others.
  const mainline =
    links.length > 0
      ? pickTaskGraphMainline(graph, neighbours(dependencies, "from"), neighbours(dependencies, "to"))
      : [];
  const mainIndex = new Map(mainline.map((id, index) => [id, index]));
  const mainX = (index: number) => MARGIN + index * (CARD.width + MAIN_GAP);
  const placed: PlacedTask[] = mainline.map((id, index) => ({ id, x: mainX(index), y: MARGIN }));
  let bottom = mainline.length > 0 ? MARGIN + CARD.height : MARGIN - LANE_GAP - LANE_HEADING;

  const parents = neighbours(links, "to");
  const others = ids
    .filter((id) => !mainIndex.has(id))
    .map((id) => ({ id, anchor: findMainlineAnchor(id, mainIndex, parents) }));
  for (const [index, members] of Map.groupBy(others, ({ anchor }) => anchor?.index)) {
    if (index === undefined) continue;
    members.sort((one, other) => one.anchor!.depth - other.anchor!.depth);
    for (const [place, { id }] of members.entries()) {
      const y = MARGIN + (place + 1) * (CARD.height + BRANCH_GAP);
      placed.push({ id, x: mainX(index), y });
      bottom = Math.max(bottom, y + CARD.height);
    }
  }

  const unlinked = others.filter(({ anchor }) => !anchor);
  const lane = { x: MARGIN, y: bottom + LANE_GAP, count: unlinked.length };
  const columns = mainline.length > 0 ? Math.max(1, Math.ceil(Math.sqrt(unlinked.length * 1.8))) : USUAL_COLUMNS;
  for (const [place, { id }] of unlinked.entries()) {
    const x = MARGIN + (place % columns) * (CARD.width + BRANCH_GAP);
    const y = lane.y + LANE_HEADING + Math.floor(place / columns) * (CARD.height + BRANCH_GAP);
    placed.push({ id, x, y });
    bottom = y + CARD.height;
  }

  const positions = new Map(placed.map((each) => [each.id, each]));
  return {
    positions: placed,
    edges: links.flatMap((link) => routeTaskGraphEdge(link, positions) ?? []),
    mainline,
    ...(unlinked.length > 0 && mainline.length > 0 && { unlinkedLane: lane }),
    width: Math.max(...placed.map(({ x }) => x + CARD.width)) + MARGIN,
    height: bottom + MARGIN,
  };
}

const nameIn = ({ nodes }: TaskGraph, id: string) => (Object.hasOwn(nodes, id) ? nodes[id]!.subject : id);

/** What an agent is told of the task that the person speaks about. */
export function describeTaskForAgent(task: TaskGraphNode, graph: TaskGraph): string {
  const { id, subject, status, dependsOn, dependedBy, forkFrom, forkReason, artifact } = task;
  const names = (ids: readonly string[]) => ids.map((each) => nameIn(graph, each)).join(", ");
  return [
    `[用户正在查看任务图中的 Task ${id}：${subject}（当前状态：${status}）]`,
    `[该 Task 依赖：${names(dependsOn) || "无"}]`,
    dependedBy.length > 0 && `[该 Task 被依赖：${names(dependedBy)}]`,
    forkFrom && `[该 Task 分叉自：${nameIn(graph, forkFrom)}${forkReason ? `（原因：${forkReason}）` : ""}]`,
    artifact.length > 0 && `[已产出文件：${artifact.join(", ")}]`,
  ]
    .filter(Boolean)
    .join("\n");
}
