import { withEnclosedCharacters } from "@riziro/shared/enclosed-characters";
import { inText, withMendedParts } from "./mended-parts";

const BODY = "word/document.xml";
/** Underlined room at the end of a paragraph, where somebody is to write a name or a date. */
const blank =
  /<w:u w:val="(?!none)[^>]*\/>(?:(?!<\/w:r>).){0,500}[ \u3000](?=<\/w:t><\/w:r>(?:<w:(?:bookmarkEnd|proofErr) [^>]*\/>)*<\/w:p>)/gs;

/** The dots that stress a letter stand below it in Chinese, and above it in Japanese, which has signs of its own. */
const withDotsInPlace = (text: string) =>
  /[\u3041-\u30fa]/.test(text) ? text : text.replaceAll('<w:em w:val="dot"/>', '<w:em w:val="underDot"/>');

/**
 * What the library would leave out or misplace: characters in circles, dots, and spaces at the end of a line with their
 * underline, which a sign without width keeps.
 */
export const withMendedBody = (document: ArrayBuffer): ArrayBuffer =>
  withMendedParts(
    document,
    (name) => name === BODY,
    inText((text) => withDotsInPlace(withEnclosedCharacters(text)).replace(blank, "$&\u2060")),
  );
