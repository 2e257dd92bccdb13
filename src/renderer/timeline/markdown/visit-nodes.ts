import type { Nodes, RootContent } from "mdast";

/** Shows every node below the root to `visit`, which may answer the nodes that take its place. */
export function visitNodes(parent: Nodes, visit: (node: RootContent, parent: Nodes) => RootContent[] | void): void {
  if (!("children" in parent)) return;
  const children = parent.children as RootContent[];
  for (let index = 0; index < children.length; index++) {
    const replacement = visit(children[index]!, parent);
    if (replacement) {
      children.splice(index, 1, ...replacement);
      index += replacement.length - 1;
    } else {
      visitNodes(children[index]!, visit);
    }
  }
}
