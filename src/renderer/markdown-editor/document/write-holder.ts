import type { Node } from "@tiptap/pm/model";
import { isOnlyTyped } from "./long-text";
import { pairUp } from "./pair-up";
import { listNeighbours } from "./list-neighbours";
import { isEmptyParagraph } from "./same-form";
import { hasBlankLine, sources } from "./source";
import { writeAnew } from "./write-anew";
import type { Writing, WritingContext } from "./writing-context";

interface HolderForm {
  /** What stands before the first block in it. */
  opening: string;
  /** What its further lines begin with. */
  lead: string;
  /** Whether its lines begin in another way than before. */
  isShifted?: boolean;
  /** What stands between two blocks, unless they say it themselves. */
  gap?: string;
  /** How many of its blocks stand in the text: a row may leave out its last cells. */
  size?: number;
  /** Whether a block that has not changed stays as it stands. */
  keeps?(child: Node): boolean;
}

/** Writes a block that holds others. What has not changed in it keeps its lines, with all that parts them. */
export function writeHolder(
  block: Node,
  old: Node | undefined,
  { opening, lead, isShifted = false, gap, size = block.childCount, keeps = () => !isShifted }: HolderForm,
  context: WritingContext,
  write = context.writeBlock,
): Writing {
  const { text: oldText = "", places: oldPlaces = [] } = (old && sources.get(old)) ?? {};
  const oldChildren = old?.children.slice(0, oldPlaces.length / 2) ?? [];
  const children = block.children.slice(0, size);
  const partners = pairUp(children, oldChildren);

  function gapAbove(place: number): string {
    const partner = partners[place]!;
    const before = partner > 0 ? oldText.slice(oldPlaces[2 * partner - 1], oldPlaces[2 * partner]) : undefined;
    const isSame =
      partners[place - 1] === partner - 1 &&
      oldChildren[partner]?.type === children[place]!.type &&
      oldChildren[partner - 1]?.type === children[place - 1]!.type;
    if (before === undefined || !(isSame || gap !== undefined || hasBlankLine(before))) {
      return gap ?? newGap(children[place]!, lead);
    }
    return isShifted ? before.replace(/\n[^\n]*$/, `\n${lead}`) : before;
  }
  function childText(place: number): string {
    const child = children[place]!;
    const childContext = withNeighbours(context, children, place);
    const partner = partners[place]!;
    const before = oldChildren[partner];
    if (!before) return withLeads(write(child, undefined, childContext).text, lead);
    const written = oldText.slice(oldPlaces[2 * partner], oldPlaces[2 * partner + 1]);
    if (child === before && keeps(child) && !childContext.isMisread) return written;
    const own = sources.get(before)?.text;
    return withLeads(
      write(child, before, childContext).text,
      lead,
      own === undefined || isShifted ? undefined : { own, written },
    );
  }

  const places: number[] = [];
  let text = opening;
  const changed: number[] = [];
  let hasSameEnds = oldChildren.length === children.length && opening === oldText.slice(0, oldPlaces[0]);
  for (const place of children.keys()) {
    if (place > 0) text += gapAbove(place);
    const written = childText(place);
    places.push(text.length, text.length + written.length);
    text += written;
    const partner = partners[place]!;
    const before = oldText.slice(oldPlaces[2 * partner], oldPlaces[2 * partner + 1]);
    if (partner < 0 || written !== before || (place > 0 && partners[place - 1] !== partner - 1)) changed.push(place);
    hasSameEnds &&= partner === place && haveSameEnds(written, before);
  }
  return {
    text: text + (oldPlaces.length > 0 ? oldText.slice(oldPlaces.at(-1)) : ""),
    places,
    changed: oldChildren.length > 0 ? [changed[0] ?? 0, changed.at(-1) ?? 0] : undefined,
    // What lies within a block has been read with that.
    isSure: hasSameEnds || isOnlyTyped(block, old),
  };
}

const haveSameEnds = (one: string, other: string) =>
  one === other || (ends.exec(one)?.slice(1).join("\n") === ends.exec(other)?.slice(1).join("\n") && ends.test(one));
const ends = /^(.*)\n(?:[^]*\n)?(.*)$/;

/** The same as if it were new, for what is read in another way: with a blank line between all blocks, and then with signs escaped. */
export function* writeHolderAnew(
  block: Node,
  { opening, lead }: HolderForm,
  context: WritingContext,
): Generator<Writing> {
  const isNeeded = (child: Node, place: number) =>
    !isEmptyParagraph(child) || (place === 0 && block.type.name === "taskItem");
  const children = block.children.filter(isNeeded);
  const texts = children.map((child, place) => {
    const { text } = context.writeBlock(child, undefined, withNeighbours(context, children, place));
    return child.type.name === "paragraph" ? text.trimStart() : text;
  });
  yield { text: opening + withLeads(texts.join("\n\n"), lead) };
  yield { text: opening + withLeads(writeAnew(children), lead) };
}

/** What stands above the whole is no neighbour of what stands in it. */
const withNeighbours = (context: WritingContext, children: readonly Node[], place: number): WritingContext => ({
  ...context,
  ...listNeighbours(children, place),
  above: undefined,
});

/** What stands before the first block in another. */
export function openingOf(old: Node | undefined): string | undefined {
  const { text, places } = (old && sources.get(old)) ?? {};
  return places && text!.slice(0, places[0]);
}

const newGap = (child: Node, lead: string) =>
  child.type.name.endsWith("List") && !/\S/.test(lead) ? `\n${lead}` : `\n${lead.trimEnd()}\n${lead}`;

/**
 * Puts in front of the further lines of a text what lines begin with where it stands. Those that were there before begin
 * as they did.
 */
export function withLeads(own: string, lead: string, before?: { own: string; written: string }): string {
  const lines = own.split("\n");
  const oldLines = before?.own.split("\n") ?? [""];
  const leads = (before?.written ?? "")
    .split("\n")
    .map((line, place) => line.slice(0, Math.max(0, line.length - (oldLines[place] ?? "").length)));
  const isFull = (place: number) => place > 0 && Boolean(oldLines[place]?.trim());
  const used = new Set(leads.filter((_, place) => isFull(place)));
  const usual = used.size === 1 ? [...used][0]! : lead;
  const most = Math.min(lines.length, oldLines.length);
  let start = 0;
  while (start < most && lines[start] === oldLines[start]) start++;
  let end = 0;
  while (end < most - start && lines.at(-1 - end) === oldLines.at(-1 - end)) end++;
  const shift = oldLines.length - lines.length;
  return lines
    .map((line, place) => {
      if (place === 0 || place < start) return leads[place] + line;
      if (place >= lines.length - end) return leads[place + shift] + line;
      if (!line) return usual.trimEnd();
      return (isFull(place) && place < oldLines.length - end ? leads[place] : usual) + line;
    })
    .join("\n");
}
