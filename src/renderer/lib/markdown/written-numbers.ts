import type { List, Nodes, Root } from "mdast";
import type { Processor } from "unified";

/**
 * "3. 付款", "7. 违约": who then speaks of number 7 means that one. To the parser, the first number of a list is all that
 * counts. Where every item has the same one, its writer has left the counting to the reader.
 */
export function writtenNumbers(this: Processor): void {
  const parse = this.parser!;
  this.parser = (text, file) => {
    const tree = parse(text, file) as Root;
    visitLists(tree, (list) => keepNumbers(list, text));
    return tree;
  };
}

function visitLists(node: Nodes, visit: (list: List) => void): void {
  if (node.type === "list" && node.ordered) visit(node);
  if (node.type !== "paragraph" && "children" in node)
    (node as Root).children.forEach((each) => visitLists(each, visit));
}

function keepNumbers(list: List, text: string): void {
  const numbers = list.children.map(({ position }) => parseInt(text.slice(position!.start.offset), 10));
  if (numbers.every((number) => number === numbers[0])) return;
  for (const [place, item] of list.children.entries()) {
    if (place === 0 || numbers[place] === numbers[place - 1]! + 1) continue;
    item.data = { ...item.data, hProperties: { ...item.data?.hProperties, value: String(numbers[place]) } };
  }
}
