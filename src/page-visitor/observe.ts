import { shortened } from "@riziro/shared";
import { mostTelling, type ObservedElement, type Observed } from "@riziro/shared/page-visitor";
import { isWithin } from "./elements";
import { fieldKind, formOf, isFocused, isTextField, markOf, valueOf } from "./fields";
import { clean, outlineOf, type Line } from "./outline";
import { isControl } from "./roles";

const LONGEST_NAME = 160;
const LONGEST_TEXT = 400;
const LONGEST_UNSEEN_TEXT = 120;
const LONGEST_MOVE_MS = 600;
const MOST_OPTIONS = 50;

/** What an agent gets to see of a page. What somebody has typed is none of its business. */
export async function observe(count: number): Promise<Observed> {
  await stillness();
  known.clear();
  const lines = currentLines();
  const ranked = lines.map((line) => ({ ...line, rank: rankOf(line) }));
  return { elements: mostTelling(ranked, count).map(described), total: lines.length };
}

/** What is just closing would look as if it were there. */
async function stillness(): Promise<void> {
  const moving = document
    .getAnimations()
    .filter(({ playState, effect }) => playState === "running" && effect?.getComputedTiming().endTime !== Infinity);
  if (moving.length === 0) return;
  await Promise.race([Promise.allSettled(moving.map(({ finished }) => finished)), pause(LONGEST_MOVE_MS)]);
  // Pages take it away when they hear of the end.
  await pause(20);
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

function currentLines(): Line[] {
  // The rest cannot be reached while such a dialog is open.
  const modal = [...document.querySelectorAll("dialog:modal")].at(-1);
  const lines = outlineOf(modal ?? document.documentElement).map((line) => ({
    ...line,
    name: shortened(line.name, isControl(line.role) ? LONGEST_NAME : LONGEST_TEXT),
  }));
  // Pages that draw their own dialogs lay them over the rest.
  const isShown = { visibilityProperty: true, opacityProperty: true };
  const drawn = [...document.querySelectorAll("[aria-modal=true]")].findLast(
    (dialog) => dialog.checkVisibility(isShown) && isInView(dialog),
  );
  return drawn ? lines.filter(({ element }) => isWithin(element, drawn) || isOnTop(element)) : lines;
}

function isOnTop(element: Element): boolean {
  const { x, y, width, height } = element.getBoundingClientRect();
  const met = document.elementFromPoint(x + width / 2, y + height / 2);
  return met !== null && (isWithin(met, element) || isWithin(element, met));
}

function isInView(element: Element): boolean {
  const { top, bottom, left, right } = element.getBoundingClientRect();
  return bottom > 0 && right > 0 && top < innerHeight && left < innerWidth;
}

interface KnownElement extends Omit<Line, "element"> {
  element: WeakRef<Element>;
  around: string;
}

const known = new Map<number, KnownElement>();
/** Another document has other numbers, so that nobody takes its elements for those of this one. */
let lastNumber = Math.floor(Math.random() * 2 ** 40);

function remember({ element, role, name }: Line): number {
  lastNumber += 1;
  known.set(lastNumber, { element: new WeakRef(element), role, name, around: textAround(element) });
  return lastNumber;
}

/**
 * Many pages draw themselves anew all the time, and what an agent has seen is then replaced by something that looks the
 * same. That is taken for it when it stands in the same place, or, when nothing bad can come of it, when there is only one.
 */
export function elementNumbered(id: number, isHarmless: boolean): Element | undefined {
  const seen = known.get(id);
  const element = seen?.element.deref();
  if (!seen || element?.isConnected) return element;
  const alike = currentLines().filter(({ role, name }) => role === seen.role && name === seen.name);
  const inPlace = alike.filter((line) => textAround(line.element) === seen.around);
  const [found, ...others] = inPlace.length === 0 && isHarmless ? alike : inPlace;
  if (!found || others.length > 0) return undefined;
  known.set(id, { ...seen, element: new WeakRef(found.element) });
  return found.element;
}

/** Tells the "删除" of one row from that of another: the next words around it that no control says. */
function textAround({ parentElement }: Element): string {
  let around = parentElement;
  while (around?.parentElement && around.textContent.length < LONGEST_TEXT && !saysSomething(around)) {
    around = around.parentElement;
  }
  return around?.textContent.slice(0, LONGEST_TEXT) ?? "";
}

function saysSomething(element: Element): boolean {
  const said = [...element.querySelectorAll("a, button, [role=button]")].map(({ textContent }) => textContent);
  return said.reduce((words, name) => words.replace(name, ""), element.textContent).trim() !== "";
}

/** In view, and elsewhere. */
const ranks = { control: [0, 1], text: [2, 4], quoted: [3, 5] } as const;

function rankOf({ element, role, isQuoted }: Line): number {
  if (role === "iframe") return 0;
  const kind = isQuoted ? "quoted" : isControl(role) ? "control" : "text";
  return ranks[kind][isInView(element) ? 0 : 1];
}

function described({ rank, ...line }: Line & { rank: number }): ObservedElement {
  const { element, role, name } = line;
  const control = (element instanceof HTMLLabelElement && element.control) || element;
  const state = isControl(role) && stateOf(control, role);
  return {
    id: remember(line),
    role,
    // Whoever wants to read on can scroll there or extract it.
    name: rank >= ranks.text[1] ? shortened(name, LONGEST_UNSEEN_TEXT) : name,
    editable: fieldKind(element) !== "none",
    rank,
    ...(state && { state }),
    ...(element instanceof HTMLSelectElement && { options: labelsOf(element.options) }),
  };
}

/** What a person sees of it besides its name. */
function stateOf(element: Element, role: string): string {
  const isOn = (name: string) => /^(true|mixed|page)$/.test(element.getAttribute(`aria-${name}`) ?? "");
  const words = ["checked", "pressed", "selected", "disabled", "required", "readonly", "invalid"].filter(
    (name) => isOn(name) || (name in selectors && element.matches(selectors[name]!)),
  );
  const mark = markOf(element);
  if (words.length === 0 && mark) words.push(mark === "disabled" ? mark : "selected");
  const expanded = element.ariaExpanded ?? (element.localName === "summary" ? String(isOpen(element)) : null);
  if (expanded) words.push(expanded === "true" ? "expanded" : "collapsed");
  if (isFocused(element)) words.push("focused");
  const shown = clean(shownValue(element, role));
  if (shown) words.push(`「${shown.slice(0, 80)}」`);
  else if (fieldKind(element) !== "none" && valueOf(element).trim()) words.push("filled");
  else if (formOf(element)) words.push(`写成 ${formOf(element)}`);
  return words.join(", ");
}

const selectors: Readonly<Record<string, string>> = {
  checked: "input:checked, input[type=checkbox]:indeterminate",
  disabled: ":disabled",
  required: ":required",
  readonly: "[readonly]",
};

const isOpen = ({ parentElement }: Element) => parentElement instanceof HTMLDetailsElement && parentElement.open;

/** What was chosen, not typed. */
function shownValue(element: Element, role: string): string {
  if (element instanceof HTMLSelectElement) return labelsOf(element.selectedOptions).join("、");
  if (role === "slider") return element.ariaValueText ?? element.ariaValueNow ?? valueOf(element);
  return role === "combobox" && !isTextField(element) ? (element as HTMLElement).innerText : "";
}

const labelsOf = (options: Iterable<HTMLOptionElement>) =>
  [...options].slice(0, MOST_OPTIONS).map(({ label }) => label.trim());
