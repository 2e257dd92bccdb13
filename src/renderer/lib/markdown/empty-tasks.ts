import type { ListItem, Nodes, Root } from "mdast";
import type { Processor } from "unified";

/** A box without words is a task that nobody has named yet. The parser's own rule wants words behind it. */
export function emptyTasks(this: Processor): void {
  const settings = this.data() as { fromMarkdownExtensions?: object[] };
  (settings.fromMarkdownExtensions ??= []).push({ transforms: [(tree: Root) => readBoxes(tree)] });
}

const holdsLists: ReadonlySet<string> = new Set(["root", "blockquote", "list", "listItem", "footnoteDefinition"]);

function readBoxes(node: Nodes): void {
  if (node.type === "listItem") readBox(node);
  if (holdsLists.has(node.type)) (node as Root).children.forEach(readBoxes);
}

function readBox(item: ListItem): void {
  const first = item.children[0];
  const [only, ...others] = first?.type === "paragraph" ? first.children : [];
  const box = only?.type === "text" && others.length === 0 ? /^\[([ xX])\]$/.exec(only.value) : null;
  const { start, end } = only?.position ?? {};
  // With a backslash before it, it is longer.
  if (!box || first?.type !== "paragraph" || (start && end!.offset! - start.offset! > box[0].length)) return;
  item.checked = box[1] !== " ";
  first.children = [];
  if (end) first.position!.start = { ...end };
}
