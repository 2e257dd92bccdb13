/** What people have put on the pages of a PDF: text boxes, notes, and what they have filled in. It is no part of a page's text. */
import { comparableText, withWholeLetters } from "../text-search";
import { fieldValue, type FormField } from "./form-fields";

/** What the PDF library tells of an annotation. */
export interface PdfAnnotation extends FormField {
  id: string;
  pageIndex: number;
  annotationType: number;
  annotationFlags?: number;
  contentsObj?: { str: string };
  /** Who has written it. */
  titleObj?: { str: string };
  /** Line by line, as it is drawn. */
  textContent?: string[];
}

export interface PdfNote {
  readonly id: string;
  /** A box and a field show their text on the page; a remark shows it to who points at its sign, and a choice is a tick. */
  readonly kind: "box" | "remark" | "field" | "choice";
  /** The author, or the name of the field. */
  readonly label: string;
  readonly text: string;
}

const REMARK = 1;
const BOX = 3;
const FIELD = 20;
/** Marks over words: some programs note these words once more. */
const overWords = new Set([9, 10, 11, 12]);
/** Lines, frames, stamps and drawings can have remarks, too. */
const drawings = [4, 5, 6, 7, 8, 13, 14, 15];
/** Not the links, of which a book has thousands. */
export const notedTypes: ReadonlySet<number> = new Set([REMARK, BOX, FIELD, ...overWords, ...drawings]);

const OUT_OF_SIGHT = 2 | 32;

/** Of one page, with its own text. */
export function notesOf(annotations: readonly PdfAnnotation[], pageText: string): PdfNote[] {
  const comparable = (text: string) => comparableText(text).text;
  let page: string | undefined;
  const isOnPage = (text: string) => (page ??= comparable(pageText)).includes(comparable(text));
  return annotations.flatMap((annotation): PdfNote[] => {
    const { id, annotationType: type, annotationFlags = 0, contentsObj, titleObj, textContent } = annotation;
    if (type === FIELD) {
      const { name, value } = fieldValue(annotation);
      const isChoice = annotation.checkBox || annotation.radioButton;
      return value ? [{ id, kind: isChoice ? "choice" : "field", label: name, text: value }] : [];
    }
    const contents = contentsObj?.str.replace(/\r\n?/g, "\n").trim() ?? "";
    const text = withWholeLetters((type === BOX && textContent?.join("\n").trim()) || contents);
    const isRepeated = overWords.has(type) && isOnPage(text);
    if (!text || annotationFlags & OUT_OF_SIGHT || isRepeated) return [];
    return [{ id, kind: type === BOX ? "box" : "remark", label: titleObj?.str ?? "", text }];
  });
}
