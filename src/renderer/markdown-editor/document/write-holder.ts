import type { Node } from "@tiptap/pm/model";
import { pairUp } from "./pair-up";
import { hasBlankLine, sources, type Source } from "./source";
import type { WritingContext } from "./writing-context";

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
): Source {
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
    const partner = partners[place]!;
    const before = oldChildren[partner];
    if (!before) return withLeads(write(child, undefined, context).text, lead);
    const written = oldText.slice(oldPlaces[2 * partner], oldPlaces[2 * partner + 1]);
    if (child === before && keeps(child)) return written;
    const own = sources.get(before)?.text;
    return withLeads(
      write(child, before, context).text,
      lead,
      own === undefined || isShifted ? undefined : { own, written },
    );
  }

  const places: number[] = [];
  let text = opening;
  for (const place of children.keys()) {
    if (place > 0) text += gapAbove(place);
    const written = childText(place);
    places.push(text.length, text.length + written.length);
    text += written;
  }
  return { text: text + (oldPlaces.length > 0 ? oldText.slice(oldPlaces.at(-1)) : ""), places };
}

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
  const oldLines = before?.own.split("\n") ?? [];
  const leads = (before?.written.split("\n") ?? []).map((line, place) =>
    line.slice(0, Math.max(0, line.length - (oldLines[place] ?? "").length)),
  );
  const shift = oldLines.length - lines.length;
  return lines
    .map((line, place) => {
      const known = line === oldLines[place] ? place : place + shift;
      if (known >= 0 && (known > 0 || place === 0) && line === oldLines[known]) return leads[known] + line;
      if (place === 0) return (leads[0] ?? "") + line;
      return (leads.length > 1 ? leads[Math.min(place, leads.length - 1)]! : line ? lead : lead.trimEnd()) + line;
    })
    .join("\n");
}
