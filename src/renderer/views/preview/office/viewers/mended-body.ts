import { withEnclosedCharacters } from "@riziro/shared/enclosed-characters";
import { inText, withMendedParts } from "./mended-parts";

const BODY = "word/document.xml";
/** Underlined room at the end of a paragraph, where somebody is to write a name or a date. */
const blank =
  /<w:u w:val="(?!none)[^>]*\/>(?:(?!<\/w:r>).){0,500}[ \u3000](?=<\/w:t><\/w:r>(?:<w:(?:bookmarkEnd|proofErr) [^>]*\/>)*<\/w:p>)/gs;

/**
 * What the library would leave out: characters in circles, and spaces at the end of a line with their underline, which
 * a sign without width keeps.
 */
export const withMendedBody = (document: ArrayBuffer): ArrayBuffer =>
  withMendedParts(
    document,
    (name) => name === BODY,
    inText((text) => withEnclosedCharacters(text).replace(blank, "$&\u2060")),
  );
