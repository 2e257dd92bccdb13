import type { Node } from "@tiptap/pm/model";
import type { RootContent } from "mdast";
import { inlineTree, writings, type KnownWritings } from "./inline-tree";
import type { Group } from "./letters";
import type { Before } from "./long-text";
import { escapeBars, escapeSigns, plainWritings } from "./plain-text";
import type { VerbatimKind } from "./schema";
import type { Writing } from "./writing-context";

/** A change that lies between the same signs, with all that it cuts through. */
interface Cut {
  around: Group;
  /** In the block as it is now. */
  parts: readonly Part[];
  /** What the new words stand between. */
  above: string;
  below: string;
}

/**
 * Old text with the new words of `block` in it: first only these, and then more and more around them. The block begins
 * as `head` did, and ends as `tail`, which may be another one.
 */
export function* patches(
  block: Node,
  head: Before,
  tail: Before,
  opening: string,
  isInCell: boolean,
): Generator<Writing> {
  for (const cut of cutsOf(block, head, tail)) {
    const start = block.sameMarkup(head.block) ? head.text.slice(0, head.whole.innerStart) : opening;
    const end = block.sameMarkup(tail.block) ? tail.text.slice(tail.whole.innerEnd) : "";
    // Source that someone changes means what it says.
    const { type, attrs } = cut.around.mark ?? {};
    const isSure = type?.name === "verbatim" && attrs!.kind !== ("formula" satisfies VerbatimKind);
    for (const written of writingsOf(cut, head, isInCell)) {
      yield { text: start + cut.above + written + cut.below + end, isSure };
    }
  }
}

function* cutsOf(block: Node, head: Before, tail: Before): Generator<Cut> {
  const isOne = head === tail;
  const { size } = block.content;
  const oldSize = tail.block.content.size;
  const start = head.block.content.findDiffStart(block.content) ?? size;
  const ends = tail.block.content.findDiffEnd(block.content);
  const kept = Math.min(ends ? size - ends.b : size, size - start, isOne ? oldSize - start : oldSize);
  const end = oldSize - kept;

  const groups = isOne ? head.letters.groups.filter(({ from, to }) => from <= start && end <= to) : [head.whole];
  const reaches = [isCut, isTouched];
  for (const [group, isReached] of groups.flatMap((group) => reaches.map((each) => [group, each] as const))) {
    const before = groupsIn(head, group);
    const behind = isOne ? before : groupsIn(tail, tail.whole);
    const from = Math.min(start, ...before.filter((each) => isReached(each, start)).map((each) => each.from));
    const to = Math.max(end, ...behind.filter((each) => isReached(each, end)).map((each) => each.to));
    const newTo = size - (oldSize - to);
    const parts = [
      ...partsOf(block, from, start, head),
      ...partsOf(block, start, size - kept),
      ...partsOf(block, size - kept, newTo, tail, oldSize - size),
    ];
    // Nothing in code can be bold.
    const isWhole = group.mark?.type.name === "code";
    const isWithin = ({ node: { marks } }: Part) =>
      group.marks.every((mark) => mark.isInSet(marks)) && (!isWhole || marks.length === group.marks.length);
    if (newTo < from || !parts.every(isWithin)) continue;

    const isAdding = isOne && from === to;
    const above = isOne && !isAdding ? startAt(from, head, before) : endAt(from, head, before, group);
    const below = isAdding ? above : isOne ? endAt(to, tail, behind, group) : startAt(to, tail, behind);
    yield {
      around: group,
      parts,
      above: head.text.slice(head.whole.innerStart, above),
      below: tail.text.slice(below, Math.max(below, tail.whole.innerEnd)),
    };
  }
}

const groupsIn = ({ letters }: Before, around: Group) =>
  letters.groups
    .slice(0, letters.groups.indexOf(around))
    .filter(({ from, to }) => around.from <= from && to <= around.to);
const isCut = ({ from, to }: Group, place: number) => from < place && place < to;
/** Signs may count no more when a letter stands beside them. */
const isTouched = ({ from, to }: Group, place: number) => from <= place && place <= to;

/** Where what stands at a place begins in the text, with the signs around it. */
function startAt(place: number, { letters, whole }: Before, groups: readonly Group[]): number {
  const outermost = groups.findLast(({ from, to }) => from === place && to > from);
  return outermost?.start ?? letters.spans[2 * place] ?? whole.innerEnd;
}
/** Where what stands before a place ends in the text, with the signs around it. */
function endAt(place: number, { letters }: Before, groups: readonly Group[], around: Group): number {
  const outermost = groups.findLast(({ from, to }) => to === place && to > from);
  return outermost?.end ?? (place > around.from ? letters.spans[2 * place - 1]! : around.innerStart);
}

interface Part {
  node: Node;
  /** As it was written before. */
  written?: string;
}

/** The pieces of a block between two places. `old` knows how they are written, `shift` further on. */
function partsOf(block: Node, from: number, to: number, old?: Before, shift = 0): Part[] {
  if (from >= to) return [];
  let at = from + shift;
  return block.cut(from, to).children.map((node): Part => {
    const [start, end] = [old?.letters.spans[2 * at], old?.letters.spans[2 * (at + node.nodeSize) - 1]];
    at += node.nodeSize;
    return start === undefined ? { node } : { node, written: old!.text.slice(start, end) };
  });
}

function* writingsOf({ parts, around }: Cut, { letters, text }: Before, isInCell: boolean): Generator<string> {
  if (around.mark?.type.name === "verbatim") {
    yield parts.map(({ node }) => node.text ?? " ").join("");
    return;
  }
  if (parts.every(({ node }) => node.isText && node.marks.length === around.marks.length)) {
    const writeNew = (text: string) => (isInCell ? escapeBars(text) : text);
    for (const write of [...plainWritings, escapeSigns]) {
      yield parts.map(({ node, written }) => written ?? writeNew(write(node.text!))).join("");
    }
    return;
  }
  const signs = letters.groups.flatMap(({ mark, start, innerStart, innerEnd, end }) =>
    mark ? { mark, opening: text.slice(start, innerStart), closing: text.slice(innerEnd, end) } : [],
  );
  const known = new Map(
    parts.flatMap(({ node, written }) => (written === undefined ? [] : [[node, written] as const])),
  );
  const write = (before?: KnownWritings) => {
    const nodes = parts.map(({ node }) => node);
    const children = inlineTree(nodes, isInCell ? "<br>" : undefined, around.marks, before);
    return writings([{ type: "paragraph", children } as RootContent]);
  };
  for (const written of [...write({ signs, writings: known }), ...write()])
    yield isInCell ? escapeBars(written) : written;
}
