/** Searches what a page has drawn, also in the shadow trees of its parts. Each match is wrapped in a mark of its own. */
export interface FindOptions {
  caseSensitive: boolean;
  wholeWord: boolean;
  regex: boolean;
}

const MARK = "mark[data-riziro-find-match]";
const STYLE_ID = "riziro-find-highlight-style";

/** What is written there for controls or by somebody is no content, and an editor would notice foreign elements. */
const SKIPPED = [
  "[data-riziro-find-ignore]",
  "script",
  "style",
  "input",
  "textarea",
  "select",
  "button",
  "[contenteditable=true]",
  "[data-lexical-editor]",
  ".ProseMirror:not([contenteditable=false])",
  "[data-gutter]",
  "[data-column-number]",
  "[data-line-number-content]",
  MARK,
].join(", ");

const plainLook =
  "background: rgba(250, 204, 21, 0.48); color: inherit; border-radius: 2px; padding: 0 1px; box-shadow: none;";
const activeLook =
  "background: rgba(249, 115, 22, 0.72); color: inherit; border-radius: 2px; padding: 0 1px; box-shadow: 0 0 0 1px rgba(249, 115, 22, 0.55);";

/** Undefined for an empty query and for an expression that is none. */
export function buildFindPattern(query: string, options: FindOptions): RegExp | undefined {
  if (!query) return undefined;
  const source = options.regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  // Chinese has no blanks between its words: only where letters stand does a word end with them.
  const [before, after] = options.regex ? ["\\b", "\\b"] : [edgeOf(query[0]!), edgeOf(query.at(-1)!)];
  try {
    return new RegExp(
      options.wholeWord ? `${before}(?:${source})${after}` : source,
      options.caseSensitive ? "g" : "gi",
    );
  } catch {
    return undefined;
  }
}

const edgeOf = (letter: string) => (/\w/.test(letter) ? "\\b" : "");

type Root = HTMLElement | ShadowRoot;

function rootsIn(container: Root): Root[] {
  const roots: Root[] = [container];
  for (const element of container.querySelectorAll("*")) {
    if (element.shadowRoot) roots.push(...rootsIn(element.shadowRoot));
  }
  return roots;
}

function textsIn(root: Root): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.data.trim() && text.parentElement && !text.parentElement.closest(SKIPPED)) texts.push(text);
  }
  return texts;
}

/**
 * A text whose matches are marked. The node itself stays where it is, with what comes before the first match, for the
 * view that has drawn it may change or remove it at any time.
 */
interface MarkedText {
  readonly text: Text;
  readonly whole: string;
  readonly before: string;
  /** The marks, and what stands between and behind them. */
  readonly pieces: readonly ChildNode[];
}

const markedTexts = new WeakMap<Root, MarkedText[]>();

function markMatches(text: Text, pattern: RegExp): MarkedText | undefined {
  const whole = text.data;
  const matches = [...whole.matchAll(pattern)].filter(({ 0: found }) => found !== "");
  if (matches.length === 0) return undefined;
  const pieces = matches.flatMap(({ index, 0: found }, place) => {
    const mark = document.createElement("mark");
    mark.dataset.riziroFindMatch = "true";
    mark.style.cssText = plainLook;
    mark.textContent = found;
    const rest = whole.slice(index + found.length, matches[place + 1]?.index);
    return rest ? [mark, document.createTextNode(rest)] : [mark];
  });
  const before = whole.slice(0, matches[0]!.index);
  text.data = before;
  text.after(...pieces);
  return { text, whole, before, pieces };
}

function provideStyle(root: Root): void {
  if (!(root instanceof ShadowRoot) || root.getElementById(STYLE_ID)) return;
  const style = document.createElement("style");
  style.id = STYLE_ID;
  style.textContent = `${MARK} { ${plainLook} } ${MARK}[data-riziro-find-active="true"] { ${activeLook} }`;
  root.prepend(style);
}

/** Returns the marks in the order of the page. */
export function highlightFindMatches(container: Root, query: string, options: FindOptions): HTMLElement[] {
  clearFindMatches(container);
  const pattern = buildFindPattern(query, options);
  if (!pattern) return [];
  const marks = rootsIn(container).flatMap((root) => {
    const marked = textsIn(root).flatMap((text) => markMatches(text, pattern) ?? []);
    if (marked.length > 0) provideStyle(root);
    markedTexts.set(root, marked);
    return marked.flatMap(({ pieces }) => pieces.filter((piece) => piece instanceof HTMLElement));
  });
  for (const [index, mark] of marks.entries()) mark.dataset.riziroFindIndex = String(index);
  return marks;
}

export function clearFindMatches(container: Root): void {
  for (const root of rootsIn(container)) {
    for (const { text, whole, before, pieces } of markedTexts.get(root) ?? []) {
      for (const piece of pieces) piece.remove();
      // Another text has come meanwhile, and stays.
      if (text.data === before) text.data = whole;
    }
    markedTexts.delete(root);
  }
}

export function markActiveFindMatch(marks: readonly HTMLElement[], active: number): void {
  for (const [index, mark] of marks.entries()) {
    mark.style.cssText = index === active ? activeLook : plainLook;
    if (index !== active) delete mark.dataset.riziroFindActive;
    else mark.dataset.riziroFindActive = "true";
  }
}

export function setActiveFindMatch(marks: readonly HTMLElement[], active: number): void {
  markActiveFindMatch(marks, active);
  marks[active]?.scrollIntoView({ block: "center", inline: "nearest" });
}
