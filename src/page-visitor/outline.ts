/** A page as somebody reads it aloud: its controls and sentences, as they follow each other. */
import { DEEPEST } from "@riziro/shared/page-visitor";
import { isWithin } from "./elements";
import { isField, isTextField } from "./fields";
import { givenName, hintOf, isControl, roleOf, signOf } from "./roles";

export interface Line {
  element: Element;
  /** "text" for what is only there to be read. */
  role: string;
  name: string;
  /** A link that is also a word of the sentence before it. */
  isQuoted?: boolean;
}

interface OpenLine extends Line {
  words: string[];
  /** What its pictures show. */
  pictures: string[];
}

const BREAK = "\n";
const CELL = "\t";
/** In a larger part of a page the pointer often is a hand everywhere; that makes no button of it. */
const LONGEST_BUTTON = 160;
const LONGEST_ROW = 400;
/** What is shorter only stands between links. */
const FEWEST_WORDS = 4;
const structures = new Set(["dialog", "alertdialog", "group", "radiogroup", "menu", "listbox"]);

export function outlineOf(root: Element): Line[] {
  const lines: OpenLine[] = [];
  const labels = new Map<Element, OpenLine>();
  /** What is being said belongs to this control, heading or label. */
  let named: OpenLine | undefined;
  let sentence: OpenLine | undefined;
  let depth = 0;

  const isInControl = () => named !== undefined && isControl(named.role);

  function begin(element: Element, role: string, name = ""): OpenLine {
    const line: OpenLine = { element, role, name, words: [], pictures: [] };
    lines.push(line);
    return line;
  }

  function say(text: string, speaker: Element): void {
    if (!named && text.trim()) {
      sentence ??= begin(speaker, "text");
      // Who clicks on words of several elements means none of them.
      while (!isWithin(speaker, sentence.element) && sentence.element.parentElement) {
        sentence.element = sentence.element.parentElement;
      }
    }
    (named ?? sentence)?.words.push(text.replaceAll(/\s+/g, " "));
  }

  function pause(gap: string): void {
    if (gap === BREAK && !named) sentence = undefined;
    else (named ?? sentence)?.words.push(gap === CELL && !named ? CELL : gap && " ");
  }

  /** All that is said until `read` ends belongs to that line. */
  function nameBy(line: OpenLine, read: () => void): void {
    const before = named;
    sentence = undefined;
    named = line;
    read();
    named = before;
    sentence = undefined;
  }

  function readInside(element: Element, style: CSSStyleDeclaration, isRow: boolean): void {
    if (depth >= DEEPEST) return;
    depth += 1;
    const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
    const nodes = assigned.length > 0 ? assigned : (element.shadowRoot ?? element).childNodes;
    for (const node of nodes) {
      if (node instanceof Element) read(node, style, isRow);
      else if (node instanceof Text && style.visibility === "visible") say(node.data, element);
    }
    depth -= 1;
  }

  function read(element: Element, around: CSSStyleDeclaration, isRow: boolean): void {
    const style = getComputedStyle(element);
    if (style.display === "none" || (style.display !== "contents" && !element.checkVisibility())) return;
    const isInert = element.ariaHidden === "true" || (element instanceof HTMLElement && element.inert);
    if (isInert || isFolded(element, style)) return;
    const role = roleOf(element);
    const gap = gapAround(element, role, style, around, isRow);
    pause(gap);
    if (style.visibility !== "visible") readInside(element, style, isRow);
    else if (role === "iframe") readFrame(element);
    else if (role === "image") readImage(element);
    else if (isField(element)) nameBy(begin(element, role, givenName(element)), () => {});
    else if (element instanceof HTMLLabelElement && element.control) readLabel(element, element.control, style);
    else if (role === "link" && sentence && style.display === "inline" && wordsOfLine(sentence).length >= FEWEST_WORDS)
      readQuoted(element, sentence, style);
    else if (isControl(role) || role === "heading") readNamed(element, role, style);
    else if (
      !isInControl() &&
      style.cursor === "pointer" &&
      around.cursor !== "pointer" &&
      isShort(element, LONGEST_BUTTON)
    )
      readNamed(element, "button", style);
    else {
      if (structures.has(role) && givenName(element)) begin(element, role, givenName(element));
      readInside(element, style, isRow || (role === "row" && isShort(element, LONGEST_ROW)));
    }
    pause(gap);
  }

  /** Many frames only count visitors. */
  function readFrame(element: Element): void {
    if (element.clientWidth > 1 && element.clientHeight > 1) begin(element, "iframe");
    sentence = undefined;
  }

  function readImage(element: Element): void {
    const name = givenName(element);
    if (named) named.pictures.push(name);
    // Small ones stand for words, or only decorate.
    else if (element.clientWidth < 40) sentence?.words.push(name);
    else if (name) nameBy(begin(element, "image", name), () => {});
  }

  /** Of a field that pages hide to draw their own, the label is what people click. */
  function readLabel(element: HTMLLabelElement, control: HTMLElement, style: CSSStyleDeclaration): void {
    if (!control.checkVisibility() || isFolded(control, getComputedStyle(control)))
      return readNamed(element, roleOf(control), style);
    const label = { element, role: "label", name: "", words: [], pictures: [] };
    labels.set(element, label);
    nameBy(label, () => readInside(element, style, false));
  }

  /** Articles have links in all their sentences, which are to stay whole. */
  function readQuoted(element: Element, around: OpenLine, style: CSSStyleDeclaration): void {
    const line = begin(element, "link", givenName(element));
    line.isQuoted = true;
    nameBy(line, () => readInside(element, style, false));
    around.words.push(...line.words);
    sentence = around;
  }

  function readNamed(element: Element, role: string, style: CSSStyleDeclaration): void {
    const place = lines.length;
    const line = begin(element, role, role === "heading" ? "" : givenName(element));
    nameBy(line, () => readInside(element, style, false));
    const inner = lines.slice(place + 1);
    const isSilent = !line.name && !wordsOfLine(line) && !clean(line.pictures.join("")) && inner.length === 0;
    // Boxes to tick have their name beside them.
    if (isSilent && !(element instanceof HTMLInputElement)) line.name = hintOf(element) || signOf(element);
    // What only lies around another control, or around nothing, needs no line.
    const isBare = !line.name && !wordsOfLine(line) && !clean(line.pictures.join(""));
    if (isBare && (inner.length > 0 || !isControl(roleOf(element)))) lines.splice(place, 1);
    // Around a field it is the hint or the value that the field shows.
    else if (!isControl(roleOf(element)) && inner.some((each) => isField(each.element) || isChecked(each)))
      line.role = "text";
  }

  function accessibleName(line: OpenLine): string {
    const { element, name } = line;
    const written = clean(name) || wordsOfLine(line);
    if (written || line.role === "text") return written;
    const own =
      element instanceof HTMLElement && "labels" in element ? [...(element.labels as NodeListOf<Element>)] : [];
    const label = own.map((each) => (labels.has(each) ? wordsOfLine(labels.get(each)) : each.textContent)).join(" ");
    return clean(label).replace(/[:：]$/, "") || clean(hintOf(element)) || clean(line.pictures.join(" "));
  }

  read(root, getComputedStyle(root), false);
  const told = lines.map((line) => ({ ...line, name: accessibleName(line) }));
  const isName = (name: string, beside: Line | undefined) => beside?.name === name && beside.role !== "text";
  return told.filter(({ role, name }, index) => {
    if (role !== "text") return true;
    // The label beside a field only repeats what the field is called.
    return name !== "" && !isName(name, told[index - 1]) && !isName(name, told[index + 1]);
  });
}

/** What parts an element from the words before and after it. */
function gapAround(
  element: Element,
  role: string,
  { display }: CSSStyleDeclaration,
  around: CSSStyleDeclaration,
  isRow: boolean,
): string {
  if (isRow && /^(cell|gridcell|columnheader|rowheader)$/.test(role)) return CELL;
  if (display === "inline" || display === "contents") return element.localName === "br" ? " " : "";
  const isWord = /^(span|b|i|em|strong|small)$/.test(element.localName) && /inline|flex/.test(display + around.display);
  return isRow || isWord ? " " : BREAK;
}

/** A closed part of the page, a copy that is only for screen readers, or something that nobody sees or can use. */
const isFolded = (element: Element, style: CSSStyleDeclaration) =>
  (style.overflowX !== "visible" &&
    (style.height === "0px" || style.width === "0px") &&
    element.childElementCount > 0 &&
    // Code editors hide the field that takes the keys.
    !element.querySelector("textarea")) ||
  (style.opacity === "0" && style.pointerEvents === "none") ||
  (element instanceof HTMLInputElement && isTextField(element) && element.offsetWidth === 0);

const isChecked = ({ role }: Line) => /^(checkbox|radio|switch)$/.test(role);
const isShort = ({ textContent }: Element, most: number) => textContent.length <= most;

const wordsOfLine = (line: OpenLine | undefined): string => clean(line?.words.join("") ?? "");

/** Without what only decorates a name. */
export const clean = (text: string): string =>
  text
    .replaceAll(/[\u200b\ufeff]/g, "")
    .replaceAll(/ *\t[\t ]*/g, " | ")
    .replaceAll(/\s+/g, " ")
    .replace(/^[\s|*]+/, "")
    .replace(/[\s|*]+$/, "");
