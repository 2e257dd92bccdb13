/** Marks what was found in a page that is drawn whole, also in the shadow trees of its parts. */

/** A part of a text. A match lies over several when some of its letters are bold, say. */
export interface TextPart {
  readonly node: Text;
  readonly from: number;
  readonly to: number;
}

/** How a view shows what was found in it. */
export interface Marks {
  clear(): void;
  /** Takes the place of what was marked before. */
  show(matches: readonly (readonly TextPart[])[]): void;
  activate(index: number, isLed: boolean): void;
  indexWhere(isMeant: (match: Pick<Element, "getBoundingClientRect">) => boolean): number;
}

const MARK = "mark[data-riziro-find-match]";
const STYLE_ID = "riziro-find-highlight-style";

/** What is written there for controls or by somebody is no content, and an editor would notice foreign elements. */
const SKIPPED = [
  "[data-riziro-find-ignore]",
  "[aria-busy=true]",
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
  // A formula says the same once more to who listens.
  ".katex-mathml",
].join(", ");
export const isContent = (around: Element): boolean => !around.closest(SKIPPED);

const plainLook =
  "background: rgba(250, 204, 21, 0.48); color: inherit; border-radius: 2px; padding: 0 1px; box-shadow: none;";
const activeLook =
  "background: rgba(249, 115, 22, 0.72); color: inherit; border-radius: 2px; padding: 0 1px; box-shadow: 0 0 0 1px rgba(249, 115, 22, 0.55);";

/**
 * A text in which something is marked. The node itself stays where it is, with what comes before the first mark, for the
 * view that has drawn it may change or remove it at any time.
 */
interface MarkedText {
  readonly node: Text;
  readonly whole: string;
  readonly before: string;
  /** The marks, and what stands between and behind them. */
  readonly pieces: readonly ChildNode[];
}

interface MarkedPart extends TextPart {
  match: number;
}

export function createMarks(): Marks {
  let texts: MarkedText[] = [];
  /** Of each match, in the order of the page. */
  let marks: HTMLElement[][] = [];
  let active = -1;

  function markText(node: Text, parts: readonly MarkedPart[]): void {
    const whole = node.data;
    const pieces = parts.flatMap(({ from, to, match }, place) => {
      const mark = document.createElement("mark");
      mark.dataset.riziroFindMatch = "true";
      mark.dataset.riziroFindIndex = String(match);
      mark.style.cssText = plainLook;
      mark.textContent = whole.slice(from, to);
      marks[match]!.push(mark);
      const rest = whole.slice(to, parts[place + 1]?.from);
      return rest ? [mark, document.createTextNode(rest)] : [mark];
    });
    const before = whole.slice(0, parts[0]!.from);
    node.data = before;
    node.after(...pieces);
    texts.push({ node, whole, before, pieces });
  }

  function clear(): void {
    for (const { node, whole, before, pieces } of texts) {
      for (const piece of pieces) piece.remove();
      // Another text has come meanwhile, and stays.
      if (node.data === before) node.data = whole;
    }
    [texts, marks, active] = [[], [], -1];
  }

  return {
    clear,
    show(matches) {
      clear();
      marks = matches.map(() => []);
      const partsOf = new Map<Text, MarkedPart[]>();
      for (const [match, parts] of matches.entries()) {
        for (const part of parts) {
          const its = partsOf.get(part.node);
          if (its) its.push({ ...part, match });
          else partsOf.set(part.node, [{ ...part, match }]);
        }
      }
      for (const [node, parts] of partsOf) markText(node, parts);
      for (const root of new Set([...partsOf.keys()].map((node) => node.getRootNode()))) provideStyle(root);
    },
    activate(index, isLed) {
      for (const mark of marks[active] ?? []) {
        mark.style.cssText = plainLook;
        delete mark.dataset.riziroFindActive;
      }
      active = index;
      for (const mark of marks[active] ?? []) {
        mark.style.cssText = activeLook;
        mark.dataset.riziroFindActive = "true";
      }
      if (isLed) marks[active]?.[0]?.scrollIntoView({ block: "center", inline: "nearest" });
    },
    indexWhere: (isMeant) => marks.findIndex(([mark]) => mark !== undefined && isMeant(mark)),
  };
}

/** Style sheets of a page do not reach into the shadow trees of its parts. */
function provideStyle(root: Node): void {
  if (!(root instanceof ShadowRoot) || root.getElementById(STYLE_ID)) return;
  const style = document.createElement("style");
  style.id = STYLE_ID;
  style.textContent = `${MARK} { ${plainLook} } ${MARK}[data-riziro-find-active="true"] { ${activeLook} }`;
  root.prepend(style);
}
