/** What page formats made of XML have in common: every sign has its place. */
import { posix } from "node:path";
import type { Archive, Attributes } from "../office/archive";
import { block, paper } from "./markup";

export interface Part {
  name: string;
  attributes: Attributes;
  text: string;
  parts: Part[];
}

/** A page as the content of an SVG. */
export interface DrawnPage {
  /** In the format's own measure. */
  box: string;
  drawing: string;
}

const MAX_PAGES = 200;

export function pagesMarkup(pages: readonly DrawnPage[], unitsPerInch: number): string {
  if (pages.length === 0) throw new Error("这个文件没有可显示的页面");
  const notice = pages.length > MAX_PAGES ? block("office-preview-notice", `仅显示前 ${MAX_PAGES} 页`) : "";
  const shown = pages.slice(0, MAX_PAGES).map(({ box, drawing }) => {
    // The third number of the box is its width: 210 at 25.4 units per inch gives 210 / 25.4 × 96,
    // about 794 pixels.
    const [, , width = 0] = numbers(box);
    return paper((width / unitsPerInch) * 96, `<svg viewBox="${box}">${drawing}</svg>`);
  });
  return notice + shown.join("");
}

/**
 * Builds a tree below a nameless root. The last entry of `open` is the element being read, so
 * texts before and after an inner element run together in their parent.
 */
export function read(archive: Archive, path: string): Part {
  const root: Part = { name: "", attributes: {}, text: "", parts: [] };
  const open = [root];
  archive.walk(path, {
    open(name, attributes) {
      const part = { name, attributes, text: "", parts: [] };
      open.at(-1)!.parts.push(part);
      open.push(part);
    },
    close: () => open.pop(),
    text: (text) => (open.at(-1)!.text += text),
  });
  return root;
}

/**
 * Finds elements in document order but does not look inside a match, so one nested in another of
 * the same name is not listed.
 */
export function all(part: Part | undefined, name: string): Part[] {
  return (part?.parts ?? []).flatMap((inner) => (inner.name === name ? [inner] : all(inner, name)));
}
export const first = (part: Part | undefined, name: string): Part | undefined => all(part, name)[0];
export const numbers = (text = ""): number[] =>
  text
    .trim()
    .split(/[\s,]+/)
    .map(Number);
/**
 * From "D/Document.xml" the target "P.xml" gives "D/P.xml"; a target with a leading slash counts
 * from the root.
 */
export const partPath = (from: string, to = ""): string => posix.resolve("/", posix.dirname(from), to.trim()).slice(1);
