import { strFromU8, strToU8 } from "fflate";
import { inText, withMendedParts } from "./mended-parts";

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

const exif = "Exif\0\0";

/** How a camera says that its photo lies on its side or its head, in either order of bytes. */
const turnMarks = [2, 3, 4, 5, 6, 7, 8]
  .map((turn) => String.fromCharCode(turn))
  .flatMap((turn) => [`\x01\x12\0\x03\0\0\0\x01\0${turn}`, `\x12\x01\x03\0\x01\0\0\0${turn}`]);

/** Office does not look at that, and turns the photo's frame where it is needed: the browser would turn it once more. */
function withoutTurn(photo: Uint8Array): Uint8Array {
  const head = strFromU8(photo.subarray(0, 2 ** 16), true);
  const start = head.indexOf(exif);
  if (start < 0 || !turnMarks.some((mark) => head.includes(mark, start))) return photo;
  const plain = photo.slice();
  plain.set(strToU8("none"), start);
  return plain;
}

/**
 * The browser lets no worker have a picture with a page in it, and the library would wait for it for ever: a whole sheet of
 * the document stayed white.
 */
export const withMendedPictures = (document: ArrayBuffer): ArrayBuffer =>
  withMendedParts(
    withMendedParts(document, (name) => /\.svg$/i.test(name), inText(withoutPages)),
    (name) => /\.jpe?g$/i.test(name),
    withoutTurn,
  );
