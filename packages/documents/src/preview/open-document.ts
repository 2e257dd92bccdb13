/** Texts and presentations of the OpenDocument family, packed or as one XML file. */
import { deckMarkup, type SlideBox } from "./deck-markup";
import { escaped, notShown, pictureAddress } from "./markup";
import { mathMarkup } from "./math-markup";
import type { Attributes, XmlVisitor } from "../office/archive";
import { holdsWords } from "../office/open-document-words";
import { raisedAt } from "../raised-text";

/**
 * Both kinds of document are reduced to this. Without `walkObject` an embedded object is not
 * looked into, and a picture that is `undefined` adds nothing to the page.
 */
interface OpenDocumentSource {
  /** All XML of the document: styles first, then the content. */
  walk(visitor: XmlVisitor): void;
  /** What lies in the document as one of its own, a formula for example. */
  walkObject?(path: string, visitor: XmlVisitor): void;
  picture(path: string): Uint8Array | undefined;
}

/**
 * What a style says itself. `cssOf` adds what its parents say when the style is used, so a parent
 * may be declared after its child.
 */
interface Look {
  parent?: string;
  css: Record<string, string>;
}

const lengthsInPoints: Record<string, number> = { cm: 72 / 2.54, mm: 72 / 25.4, in: 72, pt: 1, pc: 12, px: 0.75 };

/**
 * A length with its unit, in points: "2cm" gives 2 × 72 / 2.54, about 56.7. A missing length, a
 * percentage or an unknown unit gives 0.
 */
function points(length = ""): number {
  const [, number, unit] = /^(-?[\d.]+)([a-z]+)$/.exec(length) ?? [];
  return Number(number ?? 0) * (lengthsInPoints[unit ?? ""] ?? 0);
}

/** Kept of a style: what tells one text from another. Fonts and distances are the reader's own. */
const readers: Record<string, (attributes: Attributes) => Record<string, string | undefined | false>> = {
  "text-properties"(look) {
    const [weight, slant, size] = ["font-weight", "font-style", "font-size"].map(
      // The first is for Chinese characters, the second for Western ones.
      (name) => look[`style:${name}-asian`] ?? look[`fo:${name}`],
    );
    // Raised text gets no `font-size` of its own, and "sup" becomes the CSS word "super", which
    // the `span` case of `opening` turns back into an element.
    const raise = raisedAt(look["style:text-position"]);
    const isStruck = (look["style:text-line-through-style"] ?? "none") !== "none";
    return {
      "font-weight": weight,
      "font-style": slant,
      "font-size": !raise && size?.endsWith("pt") && size,
      "vertical-align": raise === "sup" ? "super" : raise,
      color: look["fo:color"] !== "#000000" && look["fo:color"],
      "text-decoration":
        (look["style:text-underline-style"] ?? "none") !== "none" ? "underline" : isStruck && "line-through",
    };
  },
  "paragraph-properties": (look) => ({ "text-align": look["fo:text-align"] }),
};

const simple: Record<string, string> = { "table-row": "tr", "list-item": "li", "list-header": "li" };
/** Notes to the document, its earlier states, and pronunciations. */
const unseen = new Set([
  "tracked-changes",
  "annotation",
  "ruby-text",
  "notes",
  "forms",
  "sequence-decls",
  "title",
  "desc",
]);

/**
 * Goes through the document once. Before the body, `readStyle` gathers looks, lists and page
 * sizes; from the body on, `opening` turns elements into tags that collect in `html`. In a
 * document with pages, finished boxes move from `html` to `slides`; without pages, `html` is the
 * whole result.
 */
export function openDocumentMarkup({ walk, walkObject, picture }: OpenDocumentSource): string {
  const looks = new Map<string, Look>();
  const numbered = new Set<string>();
  // By the name of the page layout, to which `sizeOfMaster` leads from a master page. The two are
  // joined at the first page, so their order among the styles does not matter.
  const sizes = new Map<string | undefined, { width: number; height: number }>();
  const sizeOfMaster = new Map<string | undefined, string | undefined>();
  let size = { width: 720, height: 540 };
  // Names of the style, list and layout opened last. The property elements that follow carry no
  // name and are filed under these.
  let [style, list, layout] = ["", "", ""];

  const slides: SlideBox[][] = [];
  /** What is open, with its end. A box of a slide collects its own text. */
  const ends: string[] = [];
  let html = "";
  let unseenDepth = 0;
  let isInBody = false;
  // `at` is the length of `ends` before the box's own end was added, so the box is complete when
  // `ends` has shrunk back to it.
  let boxStart: { at: number; box: Omit<SlideBox, "html"> } | undefined;
  let frameWidth = 0;
  /** A formula is drawn, so the picture of it is not. */
  let hasFormula = false;
  /** A frame may hold one picture in several formats. */
  let [hasPicture, lacksPicture] = [false, false];
  const math = mathMarkup((markup) => {
    hasFormula = true;
    html += markup;
  });

  // Two flags, since one format may fail and the next succeed; `close` writes the notice only
  // where none could be drawn.
  function drawn(bytes: Uint8Array): string {
    const markup = imageMarkup(bytes, frameWidth);
    if (markup) hasPicture = true;
    else lacksPicture = true;
    return markup;
  }
  // A style's own values win over those of its parents. The limit on `depth` ends a chain of
  // parents that leads back to itself.
  function cssOf(name = "", depth = 0): Record<string, string> {
    const look = looks.get(name);
    return look && depth < 9 ? { ...cssOf(look.parent, depth + 1), ...look.css } : {};
  }
  // Where two of the named styles set the same property, the one named later wins.
  function styleOf(attributes: Attributes, ...names: string[]): string {
    const css = Object.assign({}, ...names.map((name) => cssOf(attributes[name]))) as Record<string, string>;
    const text = Object.entries(css).map(([name, value]) => `${name}:${value}`);
    return text.length > 0 ? ` style="${escaped(text.join(";"))}"` : "";
  }

  function readStyle(name: string, attributes: Attributes): void {
    if (name === "style" || name === "default-style") {
      style = attributes["style:name"] ?? "";
      looks.set(style, { parent: attributes["style:parent-style-name"], css: {} });
    } else if (name === "page-layout") layout = attributes["style:name"] ?? "";
    else if (name === "page-layout-properties") {
      sizes.set(layout, { width: points(attributes["fo:page-width"]), height: points(attributes["fo:page-height"]) });
    } else if (name === "master-page") sizeOfMaster.set(attributes["style:name"], attributes["style:page-layout-name"]);
    else if (name === "list-style") list = attributes["style:name"] ?? "";
    else if (name === "list-level-style-number" && attributes["text:level"] === "1") numbered.add(list);
    else {
      const css = readers[name]?.(attributes);
      const look = looks.get(style);
      // Empty and `false` values are skipped, so they do not hide what a parent style says.
      for (const [key, value] of Object.entries(css ?? {})) if (value && look) look.css[key] = value;
    }
  }

  // The tags for one element. An element not known here gives two empty strings, so it adds no
  // markup while its content is still handled.
  function opening(name: string, attributes: Attributes): [start: string, end: string] {
    const tag = simple[name];
    if (tag) return [`<${tag}>`, `</${tag}>`];
    switch (name) {
      case "p":
        return [`<p${styleOf(attributes, "text:style-name")}>`, "</p>"];
      case "h": {
        // A missing or unreadable level counts as 1, and 9 becomes 6, the deepest heading that
        // HTML has.
        const level = Math.min(Number(attributes["text:outline-level"]) || 1, 6);
        return [`<h${level}>`, `</h${level}>`];
      }
      case "span": {
        const place = cssOf(attributes["text:style-name"])["vertical-align"];
        const tag = place === "super" ? "sup" : (place ?? "span");
        return [`<${tag}${styleOf(attributes, "text:style-name")}>`, `</${tag}>`];
      }
      case "a":
        return [`<a href="${escaped(attributes["xlink:href"] ?? "")}">`, "</a>"];
      case "list": {
        const kind = numbered.has(attributes["text:style-name"] ?? "") ? "ol" : "ul";
        return [`<${kind}>`, `</${kind}>`];
      }
      case "table":
        return ["<table>", "</table>"];
      case "table-cell": {
        const spans = ["column", "row"].map((direction) => {
          // A missing number gives `NaN`, which is not above 1, so no attribute is written.
          const span = Number(attributes[`table:number-${direction}s-spanned`]);
          return span > 1 ? ` ${direction === "column" ? "col" : "row"}span="${span}"` : "";
        });
        return [`<td${spans.join("")}>`, "</td>"];
      }
      case "image": {
        const bytes = hasFormula ? undefined : picture(attributes["xlink:href"] ?? "");
        return [bytes ? drawn(bytes) : "", ""];
      }
      case "note":
        return ["<small>［", "］</small>"];
      case "line-break":
        return ["<br>", ""];
      case "tab":
        return ["\t", ""];
      case "s":
        return [" ".repeat(Math.min(Number(attributes["text:c"]) || 1, 200)), ""];
      default:
        return ["", ""];
    }
  }

  walk({
    open(name, attributes) {
      if (name === "body") isInBody = true;
      if (!isInBody) return readStyle(name, attributes);
      // While a formula is open, its elements go to `math` alone and leave `ends` untouched.
      // `close` asks `math` first as well, so that both stacks stay in step.
      if (unseenDepth === 0 && (math.isOpen() || name === "math")) return math.open(name, attributes);
      if (unseen.has(name)) unseenDepth++;
      if (name === "page") {
        // The first page sets the size for the whole deck; if its master page or layout is
        // unknown, 720 by 540 stays.
        if (slides.length === 0) size = sizes.get(sizeOfMaster.get(attributes["draw:master-page-name"])) ?? size;
        slides.push([]);
        html = "";
      }
      if (name === "frame" || name === "custom-shape") {
        frameWidth = points(attributes["svg:width"]);
        [hasFormula, hasPicture, lacksPicture] = [false, false, false];
        // A frame inside an open box starts no box of its own; its content joins the outer one.
        if (slides.length > 0 && !boxStart) {
          const [left, top, height] = ["svg:x", "svg:y", "svg:height"].map((side) => points(attributes[side]));
          html += `<div${styleOf(attributes, "draw:style-name", "presentation:style-name", "draw:text-style-name")}>`;
          boxStart = { at: ends.length, box: { left: left!, top: top!, width: frameWidth, height: height! } };
        }
      }
      if (name === "object" && unseenDepth === 0) {
        // If the object is a formula, the callback given to `mathMarkup` sets `hasFormula` during
        // this call. It must therefore run before the flag is read below.
        walkObject?.(attributes["xlink:href"] ?? "", math);
        // A chart, unless it is a formula, or brings a picture that can be drawn.
        lacksPicture = attributes["xlink:href"] !== undefined && !hasFormula;
      }
      const [start, end] = opening(name, attributes);
      if (unseenDepth === 0) html += start;
      // An end is kept even for elements without markup, because `close` takes one off each time
      // and the depth of a box is measured by their number.
      ends.push(unseenDepth === 0 ? end : "");
    },
    text(text, parent) {
      if (!isInBody || unseenDepth > 0) return;
      if (math.isOpen()) return math.text(text, parent);
      if (parent === "binary-data") html += drawn(Buffer.from(text, "base64"));
      else if (parent === "note-citation" || holdsWords(parent)) html += escaped(text.replace(/\s+/g, " "));
    },
    close(name) {
      if (!isInBody) return;
      if (math.isOpen()) return math.close(name);
      // The notice has to be added before the frame's end, or it would stand outside of the box.
      if (name === "frame" && lacksPicture && !hasPicture && unseenDepth === 0) html += notShown.html;
      html += ends.pop() ?? "";
      if (unseen.has(name)) unseenDepth--;
      if (boxStart?.at !== ends.length) return;
      // A box in which no paragraph or heading was opened counts as a picture. `html` is emptied
      // afterwards, so that the next box starts with its own text.
      slides.at(-1)!.push({ ...boxStart.box, html: `${html}</div>`, isPicture: !/<(p|h\d)/.test(html) });
      [html, boxStart] = ["", undefined];
    },
  });
  return slides.length > 0 ? deckMarkup({ ...size, unitsPerPoint: 1 }, slides) : html;
}

function imageMarkup(bytes: Uint8Array, width: number): string {
  const address = pictureAddress(bytes);
  return address ? `<img alt="" src="${address}"${width > 0 ? ` style="width:${width.toFixed(1)}pt"` : ""}>` : "";
}
