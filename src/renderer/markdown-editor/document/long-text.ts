import { Mark, type Node } from "@tiptap/pm/model";
import type { Group, Letters } from "./letters";
import { sources } from "./source";

/** Text as it stands, with the place of each of its letters. */
export interface Before {
  block: Node;
  text: string;
  letters: Letters;
  whole: Group;
}

/** Reading more than this with every key would be felt. */
const longText = 2_000;

const words = /^[\p{L}\p{N} ，。、；：？！]*$/u;
/** A word that is no part of an address, a tag or the like. */
const isBehindWord = (text: string) => /[\p{L}\p{N}]$/u.test(text) && !/[&<[@:/.][\w/.#-]*$/.test(text.slice(-100));

/** What has come in the place of other words, behind a letter of the same text. Undefined where more has changed. */
function typedWords(old: Node, block: Node): { from: number; to: number; newTo: number } | undefined {
  const from = old.content.findDiffStart(block.content);
  const ends = old.content.findDiffEnd(block.content);
  if (!from || !ends || !block.sameMarkup(old)) return undefined;
  // Of equal letters side by side it may be either.
  const overlap = Math.max(0, from - Math.min(ends.a, ends.b));
  const [to, newTo] = [ends.a + overlap, ends.b + overlap];
  const start = block.resolve(from);
  const isOneText = start.sameParent(block.resolve(newTo)) && old.resolve(from).sameParent(old.resolve(to));
  const isPlain =
    isOneText &&
    /[\p{L}\p{N}]$/u.test(start.nodeBefore?.text ?? "") &&
    [block.textBetween(from, newTo, "\n", "\uFFFC"), old.textBetween(from, to, "\n", "\uFFFC")].every((each) =>
      words.test(each),
    );
  return isPlain ? { from, to, newTo } : undefined;
}

/** Whether all that is new in a block are words behind others. These change no form of those around them. */
export const isOnlyTyped = (block: Node, old: Node | undefined) =>
  old !== undefined && sources.get(old)?.places !== undefined && typedWords(old, block) !== undefined;

/**
 * Types words into a long text. Behind a letter they mean nothing but themselves, so the text need not be read again to
 * know that it is right.
 */
export function typeIntoLongText(block: Node, before: Before): Before | undefined {
  const { block: old, text, letters } = before;
  const change = text.length < longText ? undefined : typedWords(old, block);
  if (!change) return undefined;
  const { from, to, newTo } = change;
  const typed = block.textBetween(from, newTo);
  const start = letters.spans[2 * from - 1]!;
  const end = to > from ? letters.spans[2 * to - 1]! : start;
  const marks = old.resolve(from).nodeBefore!.marks;
  const isPlain =
    block.cut(from, newTo).children.every((node) => Mark.sameSet(node.marks, marks)) &&
    isBehindWord(text.slice(0, start)) &&
    !/[*_~]/.test(text[end] ?? "");
  if (!isPlain) return undefined;

  const shift = newTo - to;
  const textShift = typed.length - (end - start);
  const groups: Group[] = [];
  for (const group of letters.groups) {
    if (group.to < from) groups.push(group);
    else if (group.from < from && to <= group.to) groups.push(moved(group, 0, 0, shift, textShift));
    else if (to <= group.from) groups.push(moved(group, shift, textShift, shift, textShift));
    else return undefined;
  }
  const spans = [
    ...letters.spans.slice(0, 2 * from),
    ...typed.split("").flatMap((_, place) => [start + place, start + place + 1]),
    ...letters.spans.slice(2 * to).map((place) => place + textShift),
  ];
  const shown = letters.shown.slice(0, from) + typed + letters.shown.slice(to);
  const written = text.slice(0, start) + typed + text.slice(end);
  return { block, text: written, letters: { shown, spans, groups }, whole: groups.at(-1)! };
}

const moved = (group: Group, first: number, firstText: number, last: number, lastText: number): Group => ({
  ...group,
  from: group.from + first,
  start: group.start + firstText,
  innerStart: group.innerStart + firstText,
  to: group.to + last,
  innerEnd: group.innerEnd + lastText,
  end: group.end + lastText,
});
