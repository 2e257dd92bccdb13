import type { Mention, MentionKind } from "@riziro/shared/quotes";

/** A mention that is being typed: its sign and what follows, up to the caret. */
export interface TypedMention {
  kind: MentionKind;
  query: string;
  /** Where its sign stands in the window. */
  locate(): { left: number; top: number; bottom: number };
  choose(id: string): void;
  /** The text stays as it is, and asks for nothing any more. */
  dismiss(): void;
}

/** Given by a view whose drafts have chips. */
export interface ChipRules {
  labelOf(mention: Mention): string;
  onTyped(typed: TypedMention | undefined): void;
  /** The list of suggestions hears keys first. Answers whether the key is used up. */
  onKey(event: KeyboardEvent): boolean;
}

/** Input methods give some signs at full width. */
const triggers: readonly { kind: MentionKind; signs: string; notAfter?: RegExp }[] = [
  { kind: "file", signs: "@＠" },
  // "R&D", "a && b" and addresses ask for no session.
  { kind: "session", signs: "&＆", notAfter: /[\w&=%]/ },
];

/** Stands for a chip in text that is searched or parsed. Unicode keeps it free for such uses. */
export const CHIP_SIGN = "\ufdd0";

/** What the text in front of the caret asks for. A blank ends the asking. */
export function findTrigger(before: string): { kind: MentionKind; query: string } | undefined {
  for (let place = before.length - 1; place >= 0; place--) {
    const sign = before[place]!;
    if (sign === CHIP_SIGN || /\s/.test(sign)) break;
    const trigger = triggers.find(
      ({ signs, notAfter }) => signs.includes(sign) && !notAfter?.test(before[place - 1] ?? ""),
    );
    if (trigger) return { kind: trigger.kind, query: before.slice(place + 1) };
  }
  return undefined;
}
