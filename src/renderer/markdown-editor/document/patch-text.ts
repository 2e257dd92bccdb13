import type { Node } from "@tiptap/pm/model";
import { escapeSigns, plainWritings } from "./plain-text";
import { readBlock } from "./read-document";
import { haveSameForm } from "./same-form";
import { sources } from "./source";
import type { WritingContext } from "./write-text";

/** Reading more than this with every key would be felt. Of a longer list, the item is patched. */
const longestText = 4_000;

/** How many letters before and behind a change are looked for. A sign that is only written may stand on either side. */
const reaches = [
  [20, 20],
  [3, 3],
  [3, 0],
  [0, 3],
  [1, 0],
  [0, 1],
] as const;

/**
 * Writes what someone typed or deleted into the old text of a block, so that all else in it stays as it was written:
 * indents, escapes, the signs around a mark. Undefined where reading the result does not prove it right.
 */
export function patchText(old: Node, block: Node, { schema, definitions }: WritingContext): string | undefined {
  const text = sources.get(old)?.text;
  const change = text && text.length <= longestText && textChange(old, block);
  if (!text || !change) return undefined;
  const { removed, added } = change;
  // Where the change stands in the text is known by what stands around it; the longer that is, the surer.
  for (const [reachBack, reach] of reaches) {
    const head = reachBack ? change.before.slice(-reachBack) : "";
    const known = head + removed + change.after.slice(0, reach);
    const places = placesOf(known, text);
    const likely = placesOf(known, change.earlier).length;
    for (const place of new Set([places[likely], places.at(-1), places[0]])) {
      if (place === undefined) continue;
      const start = place + head.length;
      for (const inserted of new Set([...plainWritings, escapeSigns].map((write) => write(added)))) {
        const patched = text.slice(0, start) + inserted + text.slice(start + removed.length);
        const read = readBlock(patched, definitions, schema);
        if (read && haveSameForm(read, block)) return patched;
      }
    }
  }
  return undefined;
}

/** Undefined when more has changed than the text of one paragraph. */
function textChange(old: Node, block: Node) {
  const from = old.content.findDiffStart(block.content);
  const ends = old.content.findDiffEnd(block.content);
  if (from === null || !ends) return undefined;
  // Of equal letters side by side it may be either.
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b));
  const oldEnd = ends.a + overlap;
  const end = ends.b + overlap;
  const start = old.resolve(from);
  if (!start.parent.isTextblock || start.end() < oldEnd || block.resolve(from).end() < end) return undefined;
  const plainBetween = (node: Node, start: number, end: number) => node.textBetween(start, end, "\n", "\n");
  return {
    earlier: plainBetween(old, 0, from),
    before: plainBetween(old, start.start(), from),
    removed: plainBetween(old, from, oldEnd),
    added: plainBetween(block, from, end),
    after: plainBetween(old, oldEnd, start.end()),
  };
}

function placesOf(part: string, text: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(part); at >= 0 && part && places.length < 1_000; at = text.indexOf(part, at + 1)) {
    places.push(at);
  }
  return places;
}
