import type { Node } from "@tiptap/pm/model";
import { isEmptyParagraph } from "./same-form";
import { sources } from "./source";
import type { WritingContext } from "./writing-context";

const listSign = /^[ \t]*(?:([-*+])|\d+([.)]))/;
/** The sign that tells a list from another one right below. */
function signOfList(list: Node): string | undefined {
  const [, bullet, delimiter] = listSign.exec(sources.get(list)?.text ?? "") ?? [];
  return bullet ?? delimiter;
}
/** For a list, the signs of others right above and below. `isNew`: it has come from elsewhere. */
export function listNeighbours(
  blocks: readonly Node[],
  place: number,
  isNew = false,
): Pick<WritingContext, "signs" | "isMisread"> {
  const list = blocks[place]!;
  if (!isList(list)) return { signs: [], isMisread: false };
  const next = (step: 1 | -1) => {
    let at = place + step;
    while (blocks[at] && isEmptyParagraph(blocks[at]!)) at += step;
    return blocks[at] && isList(blocks[at]!) ? blocks[at] : undefined;
  };
  const [above, below] = [next(-1), next(1)];
  // Two lists of the same kind look like one.
  const isTaken = (other: Node | undefined) =>
    other !== undefined &&
    (other.type !== list.type || list.type.name === "orderedList") &&
    signOfList(other) !== undefined &&
    signOfList(other) === signOfList(list);
  return {
    signs: [above, below].flatMap((other) => (other && signOfList(other)) ?? []),
    isMisread: isTaken(above) || (isNew && isTaken(below)),
  };
}
const isList = ({ type }: Node) => type.name.endsWith("List");
