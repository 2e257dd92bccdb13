import { strFromU8, strToU8, unzipSync, zipSync, type UnzipFileInfo } from "fflate";
import { withEnclosedCharacters } from "@riziro/shared/enclosed-characters";
import { megabyte } from "./loading";

const BODY = "word/document.xml";
/** Underlined room at the end of a paragraph, where somebody is to write a name or a date. */
const blank =
  /<w:u w:val="(?!none)[^>]*\/>(?:(?!<\/w:r>).){0,500}[ \u3000](?=<\/w:t><\/w:r>(?:<w:(?:bookmarkEnd|proofErr) [^>]*\/>)*<\/w:p>)/gs;

/**
 * What the library would leave out: characters in circles, and spaces at the end of a line with their underline, which
 * a sign without width keeps.
 */
export function withMendedBody(document: ArrayBuffer): ArrayBuffer {
  if (document.byteLength > 16 * megabyte) return document;
  const bytes = new Uint8Array(document);
  let size = 0;
  const isBody = ({ name, originalSize }: UnzipFileInfo) => {
    size += originalSize;
    return name === BODY && originalSize < 8 * megabyte;
  };
  try {
    const body = unzipSync(bytes, { filter: isBody })[BODY];
    const text = body ? strFromU8(body) : "";
    const kept = withEnclosedCharacters(text).replace(blank, "$&\u2060");
    if (kept === text || size > 64 * megabyte) return document;
    return zipSync({ ...unzipSync(bytes), [BODY]: strToU8(kept) }, { level: 0 }).buffer;
  } catch {
    return document; // Whoever shows it says what is wrong.
  }
}
