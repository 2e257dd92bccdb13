import type { BranchTreeNode, BranchTreeSnapshot, ConversationMeta } from "./records";

interface TreeMessage {
  readonly id: string;
  readonly parentId: string | null;
}

/** The messages of a conversation by their ids, in the order in which they were stored. */
type MessageTree<Message extends TreeMessage> = ReadonlyMap<string, Message>;

/** The branch that ends with this message, or only its last `count` messages. */
export function branchTo<Message extends TreeMessage>(
  tree: MessageTree<Message>,
  id: string,
  count = Infinity,
): Message[] {
  const branch = new Set<Message>();
  for (let message = tree.get(id); message && branch.size < count; message = tree.get(message.parentId ?? "")) {
    if (branch.has(message)) break; // stored by somebody else, in a ring
    branch.add(message);
  }
  return [...branch].reverse();
}

/** The branch that the user sees. Of one that names a lost message it is the longest part that holds. */
export function activeBranchIn<Message extends TreeMessage>(
  tree: MessageTree<Message>,
  { activeBranch, activePath = [] }: Pick<ConversationMeta, "activeBranch" | "activePath">,
): Message[] {
  if (activeBranch) {
    // The last message can be lost with the power; the newest that is left is the one before it.
    const tail = tree.has(activeBranch.tail) ? activeBranch.tail : Array.from(tree.keys()).at(-1);
    return branchTo(tree, tail ?? "");
  }
  const part = validPart(tree, activePath);
  return part.length > 0 ? part : firstBranch(tree);
}

/** What is shown as long as nobody chose a branch: the first beginning, and always the first answer. */
function firstBranch<Message extends TreeMessage>(tree: MessageTree<Message>): Message[] {
  const firstChildren = new Map<string | null, Message>();
  let orphan: Message | undefined;
  for (const message of tree.values()) {
    if (!firstChildren.has(message.parentId)) firstChildren.set(message.parentId, message);
    if (!tree.has(message.parentId ?? "")) orphan ??= message;
  }
  const branch = new Set<Message>();
  let next = firstChildren.get(null) ?? orphan;
  for (; next && !branch.has(next); next = firstChildren.get(next.id)) branch.add(next);
  return [...branch];
}

/** The messages that a path names, up to the first one that is lost or hangs elsewhere. */
function validPart<Message extends TreeMessage>(tree: MessageTree<Message>, path: readonly string[]): Message[] {
  const branch: Message[] = [];
  for (const id of path) {
    const message = tree.get(id);
    const previous = branch.at(-1);
    if (!message || (previous && message.parentId !== previous.id)) break;
    branch.push(message);
  }
  return branch;
}

/** Why these messages are no branch, or undefined when they are one. It may end anywhere in the tree. */
export function pathFault(tree: MessageTree<TreeMessage>, path: readonly string[]): string | undefined {
  if (path.length === 0) return "activePath 不能为空";
  for (const [index, id] of path.entries()) {
    const message = tree.get(id);
    if (!message) return `activePath 包含不存在的消息 id=${id}`;
    const previous = path[index - 1];
    // What hung under a lost message begins a branch, or nobody could go there any more.
    const isRoot = message.parentId === null || !tree.has(message.parentId);
    if (previous === undefined && !isRoot) {
      return `activePath 必须从 parentId=null 的根消息开始，但 ${id} 的 parentId=${message.parentId}`;
    }
    if (previous !== undefined && message.parentId !== previous) return `activePath 链不连续：${previous} → ${id}`;
  }
  return undefined;
}

/** The ids of the message and of all that hangs under it. */
export function subtreeOf(tree: MessageTree<TreeMessage>, id: string): Set<string> {
  const childIds = childIdsOf(tree);
  const subtree = new Set([id]);
  // A set that grows while it is walked also gives what was added.
  for (const member of subtree) childIds.get(member)?.forEach((child) => subtree.add(child));
  return subtree;
}

/** What else stands where these messages stand: other replies to a question, other wordings of one. */
export function versionsOf(tree: MessageTree<TreeMessage>, messages: readonly TreeMessage[]): [string, string[]][] {
  const childIds = childIdsOf(tree);
  return messages.flatMap(({ id, parentId }) => {
    const siblings = childIds.get(parentId) ?? [];
    return siblings.length > 1 ? [[id, siblings] as [string, string[]]] : [];
  });
}

/** The branch from the beginning through this message and on to the newest of what hangs under it. */
export function pathThrough({ nodes }: Pick<BranchTreeSnapshot, "nodes">, id: string): string[] {
  const tree = new Map(Object.entries(nodes));
  let newest = tree.get(id);
  for (const member of subtreeOf(tree, id)) {
    const node = tree.get(member);
    if (node?.childIds.length === 0 && (newest!.childIds.length > 0 || node.createdAt >= newest!.createdAt)) {
      newest = node;
    }
  }
  return branchTo(tree, newest?.id ?? "").map((node) => node.id);
}

/** The whole tree, as pages show it. A message whose parent is lost is neither a root nor a child. */
export function treeSnapshot(
  tree: MessageTree<Omit<BranchTreeNode, "childIds" | "preview"> & { preview?: string }>,
  activePath: string[],
): BranchTreeSnapshot {
  const childIds = childIdsOf(tree);
  const timeOf = (id: string) => tree.get(id)?.createdAt ?? 0;
  const nodes = Array.from(tree.values(), ({ id, parentId, role, createdAt, preview = "" }) => {
    const children = (childIds.get(id) ?? []).sort((a, b) => timeOf(a) - timeOf(b));
    return [id, { id, parentId, role, createdAt, preview, childIds: children }] as const;
  });
  return { nodes: Object.fromEntries(nodes), rootIds: childIds.get(null) ?? [], activePath };
}

function childIdsOf(tree: MessageTree<TreeMessage>): Map<string | null, string[]> {
  const childIds = new Map<string | null, string[]>();
  for (const { id, parentId } of tree.values()) {
    const siblings = childIds.get(parentId);
    if (siblings) siblings.push(id);
    else childIds.set(parentId, [id]);
  }
  return childIds;
}
