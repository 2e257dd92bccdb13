import type { Mention, MentionKind } from "@riziro/shared/quotes";

/** "goal": what the command of that name is to do. Its answer is a word and no chip. */
export type AskedKind = MentionKind | "goal";

/** A mention that is being typed: its sign and what follows, up to the caret. */
export interface TypedMention {
  kind: AskedKind;
  query: string;
  /** The sign may be no more than a part of the sentence, so the list goes as soon as nothing fits. */
  isGuess: boolean;
  /** Where its sign stands in the window. */
  locate(): { left: number; top: number; bottom: number };
  choose(id: string): void;
  /** The text stays as it is, and asks for nothing any more. A key that waited for the list is the editor's again. */
  dismiss(key?: KeyboardEvent): void;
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
  { kind: "session", signs: "&＆", notAfter: /[\w&=%]$/ },
  // "C#", "#12" behind a word, and "##".
  { kind: "mcp", signs: "#＃", notAfter: /[\w#＃]$/ },
  // Nor do paths, dates, addresses and tags for a Skill, also when a file is being asked for.
  { kind: "skill", signs: "/／", notAfter: /[\w.~:/\\<>*-]$|[@＠]\S*$/ },
];

const goalCommand = /^\/goal ([a-z]*)$/i;

/** Stands for a chip in text that is searched or parsed. Unicode keeps it free for such uses. */
export const CHIP_SIGN = "\ufdd0";

/** What the text in front of the caret asks for. A blank ends the asking, but for the one behind a command. */
export function findTrigger(before: string): Pick<TypedMention, "kind" | "query" | "isGuess"> | undefined {
  const [, deed] = goalCommand.exec(before) ?? [];
  if (deed !== undefined) return { kind: "goal", query: deed, isGuess: true };
  for (let place = before.length - 1; place >= 0; place--) {
    const sign = before[place]!;
    if (sign === CHIP_SIGN || /\s/.test(sign)) break;
    const trigger = triggers.find(
      ({ signs, notAfter }) => signs.includes(sign) && !notAfter?.test(before.slice(0, place)),
    );
    if (!trigger) continue;
    const query = before.slice(place + 1);
    return { kind: trigger.kind, query, isGuess: isGuess(trigger.kind, before.slice(0, place), query) };
  }
  return undefined;
}

function isGuess(kind: MentionKind, before: string, query: string): boolean {
  // "是/否" may ask for nothing, but "请用/周报" does.
  if (kind === "skill") return /(?!用)\p{L}$/u.test(before);
  // "li@example.com"
  if (kind === "file") return /\w$/.test(before) && /^[\w.-]*$/.test(query);
  // A "#" begins headings and tags.
  return kind === "mcp";
}
