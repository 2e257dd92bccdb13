/** A conversation as turns: a question with its replies. Nothing here recurses: a branch may be thousands deep. */
import { branchTo } from "@riziro/shared/conversations";
import type { BranchTreeNode, BranchTreeSnapshot } from "@riziro/shared/messages";

export interface ConversationTurn {
  userId: string;
  /** The replies, and what hangs under them before the next question. */
  descendantIds: string[];
  parentUserId?: string;
  /** The number of its branch, which gives it its colour. */
  lane: number;
  /** Its place in a walk through the tree, each branch to its end. */
  order: number;
  isActive: boolean;
  isActiveTail: boolean;
}

/** In the order of the walk: every turn stands after its parent. */
export function buildConversationTurns({ nodes, rootIds, activePath }: BranchTreeSnapshot): ConversationTurn[] {
  const active = new Set(activePath);
  const turns: ConversationTurn[] = [];
  let lastLane = 0;
  const waiting: { userId: string; parent?: ConversationTurn; opensLane?: boolean }[] = rootIds
    // A conversation can begin with a greeting.
    .flatMap((id) => (nodes[id]?.role === "user" ? [id] : belowMessage(nodes, id).questions.map((node) => node.id)))
    .map((userId) => ({ userId }))
    .reverse();

  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { userId, parent, opensLane } = next;
    const { descendantIds, questions } = belowMessage(nodes, userId);
    const turn: ConversationTurn = {
      userId,
      descendantIds,
      parentUserId: parent?.userId,
      lane: opensLane ? ++lastLane : (parent?.lane ?? lastLane),
      order: turns.length,
      isActive: active.has(userId),
      isActiveTail: false,
    };
    turns.push(turn);
    for (let place = questions.length - 1; place >= 0; place--) {
      waiting.push({ userId: questions[place]!.id, parent: turn, opensLane: place > 0 });
    }
  }
  const tail = turns.findLast(({ isActive }) => isActive);
  if (tail) tail.isActiveTail = true;
  return turns;
}

function belowMessage(nodes: BranchTreeSnapshot["nodes"], id: string) {
  const reached = new Set(nodes[id]?.childIds);
  const descendantIds: string[] = [];
  const questions: BranchTreeNode[] = [];
  // A set that grows while it is walked also gives what was added.
  for (const below of reached) {
    const node = nodes[below];
    if (node?.role === "user") questions.push(node);
    else if (node) {
      descendantIds.push(below);
      for (const child of node.childIds) reached.add(child);
    }
  }
  return { descendantIds, questions: questions.sort((a, b) => timeOf(a) - timeOf(b)) };
}

/** From the first message of the conversation down to the reply of the turn that is shown, else to its newest. */
export function pathToTurn(tree: BranchTreeSnapshot, { userId, descendantIds }: ConversationTurn): string[] {
  const { nodes, activePath } = tree;
  const shown = activePath.findLast((id) => descendantIds.includes(id));
  const newest = descendantIds.toSorted((a, b) => timeOf(nodes[a]) - timeOf(nodes[b])).at(-1);
  return branchTo(new Map(Object.entries(nodes)), shown ?? newest ?? userId).map(({ id }) => id);
}

const timeOf = (node: BranchTreeNode | undefined) => node?.createdAt ?? 0;
