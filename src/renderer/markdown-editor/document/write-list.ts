import type { Node } from "@tiptap/pm/model";
import { sources, type Source } from "./source";
import { openingOf, writeHolder } from "./write-holder";
import type { WritingContext } from "./writing-context";

const markerPattern = /^([-*+]|\d+([.)]))([ \t]*)(\[[ xX]\][ \t])?/;
const signOf = (item: Node | undefined) => markerPattern.exec((item && sources.get(item)?.text) ?? "")?.[1];

/** New items look like those that stand there already. */
export function writeList(list: Node, old: Node | undefined, context: WritingContext): Source {
  const before = old?.type.name.endsWith("List") ? old : undefined;
  const isOrdered = list.type.name === "orderedList";
  const samples = [...(before?.children ?? []), ...list.children].flatMap((item) => sources.get(item)?.text ?? []);
  const [, first = "", delimiter = ".", blanks = " "] = markerPattern.exec(samples[0] ?? "") ?? [];
  const second = markerPattern.exec(samples[1] ?? "")?.[1];
  const isCounted = samples.length < 2 || first !== second;
  const isSame = before?.sameMarkup(list) && before.childCount === list.childCount;
  const signs = list.children.map((_, place) => {
    const known = isSame && signOf(before!.child(place));
    if (known) return known;
    if (!isOrdered) return /^[-*+]/.test(first) ? first : "-";
    return `${(list.attrs.start as number) + (isCounted ? place : 0)}${delimiter}`;
  });
  const { text = "", places = [] } = (before && sources.get(before)) ?? {};
  const indent = openingOf(before) ?? "";
  const gap = places.length > 2 ? text.slice(places[1], places[2]) : `\n${indent}`;
  const lead = /[^\n]*$/.exec(gap)![0];
  const signOfItem = new Map(list.children.map((item, place) => [item, signs[place]!]));
  const keeps = (item: Node) => signOf(item) === signOfItem.get(item);
  return writeHolder(list, before, { opening: indent, lead, gap, keeps }, context, (item, oldItem) =>
    writeItem(item, oldItem, signOfItem.get(item)!, blanks || " ", context),
  );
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
  const old = known ? item : oldItem;
  const [, oldSign, , oldBlanks, oldBox = ""] = markerPattern.exec((old && sources.get(old)?.text) ?? "") ?? [];
  const isSameKind = old?.type === item.type && old.attrs.checked === item.attrs.checked;
  const box = item.type.name !== "taskItem" ? "" : isSameKind ? oldBox : item.attrs.checked ? "[x] " : "[ ] ";
  const marker = sign + (oldBlanks || blanks);
  const isKept = isSameKind && oldSign === sign && oldBlanks;
  const form = {
    opening: (isKept ? openingOf(old) : undefined) ?? marker + box,
    lead: " ".repeat(marker.length),
    isShifted: oldSign !== undefined && oldSign.length !== sign.length,
  };
  const source = writeHolder(item, old, form, context);
  sources.set(item, source);
  return source;
}
