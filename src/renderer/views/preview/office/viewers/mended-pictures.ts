import { withMendedParts } from "./mended-parts";

const boundary = /<(\/?)(?:\w+:)?foreignObject\b[^<>]*?(\/?)>/g;

/** Without the web pages that drawings may hold. Office leaves them out too, and shows what is there in their place. */
function withoutPages(drawing: string): string {
  let kept = "";
  let from = 0;
  let depth = 0;
  for (const { 0: tag, 1: closes, 2: isEmpty, index } of drawing.matchAll(boundary)) {
    if (depth === 0) kept += drawing.slice(from, index);
    depth += closes ? -1 : isEmpty ? 0 : 1;
    from = index + tag.length;
  }
  return depth > 0 ? kept : kept + drawing.slice(from);
}

/**
 * The browser lets no worker have a picture with a page in it, and the library would wait for it for ever: a whole sheet of
 * the document stayed white.
 */
export const withMendedPictures = (document: ArrayBuffer): ArrayBuffer =>
  withMendedParts(document, (name) => /\.svg$/i.test(name), withoutPages);
