import type { FindOptions } from "../text-search";

/**
 * What the host does inside the pages of the browser that agents and the person share: it runs in every frame, in a
 * world of its own, where no script of the page can see or change it.
 */
export interface PageVisitor {
  /** The page's controls and sentences, at most so many. */
  observe(count: number): Promise<Observed>;
  /** What the document is; a picture or a PDF has a page of the browser's own around it. */
  contentType(): string;
  fingerprint(isFirst: boolean): Fingerprint;
  scroll(input: ScrollInput): ScrollResult;
  extract(input: ExtractInput): { items: unknown[]; truncated: boolean; total: number };
  holds(condition: PageCondition): boolean;
  /** Somebody has written something there that is not sent yet. */
  holdsEdits(): boolean;
  /** The page would ask whoever leaves it now whether they mean that. It is asked as if somebody left. */
  asksWhoLeaves(): boolean;
  domAction(input: DomActionInput): DomActionResult;
  /** Where the pointer meets the first element that matches. */
  pointToPress(selector: string): Place | undefined;
  /** Marks what it finds, and answers how often that is there. */
  find(input: FindInput): number;
  /** Which of them comes next for who reads there. */
  nearestMatch(): number;
  /** Brings one of the found places into view; none for -1. */
  showMatch(index: number): void;
  endFind(): void;
}

/** The same for one element, as the page knows it. */
export interface ElementVisitor {
  /** False for what cannot be clicked now. */
  clickOn(): boolean;
  /** Brings it into view and tells where the pointer meets it. Undefined when it has no place. */
  place(): Place | undefined;
  fieldKind(): FieldKind;
  /** Brings the field into view. False when it does not take the keyboard. */
  focus(): boolean;
  /** Whether a field holds this text. It may write it in its own way: numbers in groups, for example. */
  holds(text: string): boolean;
  sliderValue(): number;
  /** As if somebody had typed it, or chosen it from a list. */
  write(text: string): Written;
}

/**
 * One to write in, an unseen one beside a text that the page draws, one to choose from, one to push along a line, or none
 * that the person could change now.
 */
export type FieldKind = "text" | "drawing" | "choice" | "slider" | "none";

/** In CSS pixels, from the corner of the frame. */
export interface Place {
  x: number;
  y: number;
}

/** A page is read no deeper. */
export const DEEPEST = 400;

export interface Observed {
  elements: ObservedElement[];
  /** How many there are. */
  total: number;
}

export interface ObservedElement {
  /** By which the element is known as long as its document lives. */
  id: number;
  /** "text" for what is only there to be read, "iframe" where the elements of a frame belong. */
  role: string;
  name: string;
  /** The field can be filled. */
  editable: boolean;
  /** What a person sees of it besides its name: "checked", "disabled" … */
  state?: string;
  /** Of a list to choose from. */
  options?: string[];
  /** The lower, the more it tells. */
  rank: number;
}

/** When there is not room for all: first what people can use, and what they have before them. The order stays. */
export function mostTelling<Element extends { rank: number }>(elements: readonly Element[], count: number): Element[] {
  if (elements.length <= count) return [...elements];
  const taken = new Set([...elements].sort((one, other) => one.rank - other.rank).slice(0, count));
  return elements.filter((element) => taken.has(element));
}

/** Two are equal when a document looks as it did. */
export interface Fingerprint {
  url: string;
  title: string;
  textHash: string;
  textLength: number;
  controlsHash: string;
  /** New words on the page since the first look. */
  appeared: string[];
}

export interface ScrollInput {
  direction: "up" | "down" | "left" | "right";
  /** In pixels; most of a screen when absent. */
  amount?: number | undefined;
  /** What to scroll; empty for the page itself. */
  selector: string;
}

export type ScrollResult =
  | { ok: false; error: string }
  | ({ ok: true } & Record<
      "scrollTop" | "scrollLeft" | "scrollHeight" | "scrollWidth" | "clientHeight" | "clientWidth",
      number
    > &
      Record<"atTop" | "atBottom" | "atLeft" | "atRight", boolean>);

export interface ExtractInput {
  mode: "text" | "links" | "table" | "attributes";
  selector: string;
  limit: number;
}

export interface PageCondition {
  kind: "url" | "text" | "selector";
  value: string;
}

/** "等到了文字“普洱”出现" */
export function wordsFor({ kind, value }: PageCondition): string {
  if (kind === "url") return `网址包含“${value}”`;
  return kind === "text" ? `文字“${value}”出现` : `元素 ${value} 出现`;
}

/** Whether an agent presses a key, and does not type a text. */
export const isKeyPress = (input: string): boolean =>
  /^((Shift|Control|Ctrl|Alt|Meta)\+)*(Enter|Tab|Escape|Backspace|Delete|Home|End|PageUp|PageDown|Arrow(Up|Down|Left|Right)|Space)$|^((Control|Ctrl|Alt|Meta)\+)+[a-z]$/i.test(
    input,
  );

export interface DomActionInput {
  action: "focus" | "fill" | "click" | "inspect";
  selector: string;
  text?: string | undefined;
}

export type DomActionResult =
  | { ok: false; error: string }
  | {
      ok: true;
      tagName: string;
      role: string | null;
      contentEditable: boolean;
      focused: boolean;
      valueLength?: number;
    };

export interface FindInput extends Partial<FindOptions> {
  query: string;
}

export type Written = { ok: true } | { ok: false; error: string };
