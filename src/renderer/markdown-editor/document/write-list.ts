/*
 * Writes a list back into Markdown with the looks of the text it had. The markers are settled
 * first, for the whole list at once, because they depend on neighbouring lists and on counting.
 * Then the holder copies unchanged items whose marker still fits and hands the others to the item
 * writer, which stores its result in sources, where later markers are looked up.
 */
import type { Node } from "@tiptap/pm/model";
import { chooseWriting } from "./choose-writing";
import { sources, type Source } from "./source";
import { openingOf, writeHolder, writeHolderAnew } from "./write-holder";
import type { Writing, WritingContext } from "./writing-context";

const markerPattern = /^([-*+]|\d+([.)]))([ \t]*)(\[[ xX]\][ \t])?/;
const signOf = (item: Node | undefined) => markerPattern.exec((item && sources.get(item)?.text) ?? "")?.[1];

/** New items look like those that stand there already. */
export function writeList(list: Node, old: Node | undefined, context: WritingContext): Writing {
  const before = old?.type.name.endsWith("List") ? old : undefined;
  // Items of the old list come first, so their look wins over that of items from elsewhere. Items
  // without a source add nothing.
  const samples = [...(before?.children ?? []), ...list.children].flatMap((item) => sources.get(item)?.text ?? []);
  const blanks = markerPattern.exec(samples[0] ?? "")?.[3] || " ";
  const signs = signsOf(list, before, samples, context.signs);
  const { text = "", places = [] } = (before && sources.get(before)) ?? {};
  const indent = openingOf(before) ?? "";
  // The gap between the first two old items serves for new ones too, so a list with blank lines
  // keeps them.
  const gap = places.length > 2 ? text.slice(places[1], places[2]) : `\n${indent}`;
  const lead = /[^\n]*$/.exec(gap)![0];
  const signOfItem = new Map(list.children.map((item, place) => [item, signs[place]!]));
  // An untouched item is still rewritten when its number moves: behind a new second item, "2. b"
  // becomes "3. b".
  const keeps = (item: Node) => signOf(item) === signOfItem.get(item);
  return writeHolder(list, before, { opening: indent, lead, gap, keeps }, context, (item, oldItem, own) =>
    writeItem(item, oldItem, signOfItem.get(item)!, blanks, own),
  );
}

/** What each item begins with. Right beside another list, the signs are other ones. */
function signsOf(list: Node, before: Node | undefined, samples: readonly string[], taken: readonly string[]): string[] {
  const [first = "", second] = samples.map((text) => markerPattern.exec(text)?.[1]);
  const isSame = before?.sameMarkup(list) && before.childCount === list.childCount;
  const known = isSame ? before!.children.map(signOf) : [];
  const isOrdered = list.type.name === "orderedList";
  const usual = (isOrdered ? /[.)]$/ : /^[-*+]/).exec(first)?.[0] ?? (isOrdered ? "." : "-");
  const all = isOrdered ? [usual, ".", ")"] : [usual, "-", "*", "+"];
  // Beside a list with "-", the sign "-" gives way to "*". If all are taken, one that differs from
  // the first taken is enough.
  const own = all.find((sign) => !taken.includes(sign)) ?? all.find((sign) => sign !== taken[0])!;
  // If the first two samples have the same marker and no item has its own value, the number stays
  // at the start: 1. 1. 1.
  const isCounted = samples.length < 2 || first !== second || list.children.some(({ attrs }) => attrs.value);
  let number = list.attrs.start as number;
  return list.children.map(({ attrs }, place) => {
    const sign = known[place];
    if (place > 0 && isCounted) number = (attrs.value as number | null) ?? number + 1;
    // The old spelling stays where its number is right, so "01." is not turned into "1."
    if (sign?.endsWith(own) && (!isOrdered || parseInt(sign, 10) === number)) return sign;
    return isOrdered ? `${number}${own}` : own;
  });
}

function writeItem(
  item: Node,
  oldItem: Node | undefined,
  sign: string,
  blanks: string,
  context: WritingContext,
): Source {
  const known = sources.get(item);
  if (known && signOf(item) === sign) return known;
  // An item with a source is its own model: only its marker has to change.
  const old = known ? item : oldItem;
  const [, oldSign, , oldBlanks, oldBox = ""] = markerPattern.exec((old && sources.get(old)?.text) ?? "") ?? [];
  const isSameKind = old?.type === item.type && old.attrs.checked === item.attrs.checked;
  const box = item.type.name !== "taskItem" ? "" : isSameKind && oldBox ? oldBox : item.attrs.checked ? "[x] " : "[ ] ";
  const marker = sign + (oldBlanks || blanks);
  const isKept = isSameKind && oldSign === sign && oldBlanks;
  // Further lines are indented by the marker without its box. From "9. " to "10. " this grows from
  // three blanks to four, so the blocks inside must be written with the new indent.
  const form = {
    opening: (isKept ? openingOf(old) : undefined) ?? marker + box,
    lead: " ".repeat(marker.length),
    isShifted: oldSign !== undefined && oldSign.length !== sign.length,
  };
  const source = chooseWriting(item, context, function* () {
    yield writeHolder(item, old, form, context);
    yield* writeHolderAnew(item, { ...form, opening: marker + box }, context);
  });
  sources.set(item, source);
  return source;
}
