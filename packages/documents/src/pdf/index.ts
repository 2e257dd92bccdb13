/*
 * Extracts the text of a PDF page by page, together with what was filled into its form or noted on
 * it. `readPages` collects runs and annotations with pdfjs, `judgePages` puts marks in the place
 * of garbled text, and `extractPdfText` joins both under the page they belong to. It throws when
 * nearly everything is garbled or no page holds text, so a caller gets either usable text or a
 * message for the user.
 */
import { createRequire } from "node:module";
import { dirname } from "node:path";
import { PDF_WITHOUT_TEXT } from "@riziro/shared/failures";
import { notedTypes, notesOf, type PdfAnnotation, type PdfNote } from "@riziro/shared/pdf-notes";
import { withWholeLetters } from "@riziro/shared/text-search";
import { GARBLED_MARK, judgePages, type TextRun } from "./garbled-text";
import { withRaisedRuns } from "./raised-runs";

interface Page {
  runs: TextRun[];
  annotations: PdfAnnotation[];
}

/** What is left beside so much garbled text are page numbers. */
const HOPELESS_SHARE = 0.9;

export async function extractPdfText(bytes: Uint8Array): Promise<string> {
  const pages = await readPages(bytes);
  const judged = judgePages(pages.map(({ runs }) => runs));
  const notes = judged.map(({ text }, index) => notesOf(pages[index]!.annotations, text));
  const total = (field: "length" | "garbledLength") => judged.reduce((sum, page) => sum + page[field], 0);
  // Values filled into a form are worth having even if all the print around them is garbled.
  const hasForm = notes.flat().some(isFilledIn);
  // With 95 of 100 characters garbled the document is refused, with 90 it is not. One without any
  // characters passes here, as 0 is not above 0, and meets the check for page text below.
  if (!hasForm && total("garbledLength") > total("length") * HOPELESS_SHARE) {
    throw new Error("PDF 附件的文字提取出来是乱码（字体缺少字符对照表），请改用页面截图或原始文档");
  }

  const texts = judged.map(({ text, garbledLength }, index) => {
    const warning = `[第 ${index + 1} 页有文字无法提取（字体缺少字符对照表），已用 ${GARBLED_MARK} 标出，请勿猜测其内容]\n`;
    const values = linesOf(notes[index]!.filter(isFilledIn));
    const remarks = linesOf(notes[index]!.filter((note) => !isFilledIn(note)));
    const form = values && `\n[第 ${index + 1} 页表单中填写的内容]\n${values}`;
    const noted = remarks && `\n[第 ${index + 1} 页上的文本框和批注]\n${remarks}`;
    // The warning and the remarks are left out of `isPageText`; filled-in values count.
    return { isPageText: (text + form).trim() !== "", text: (garbledLength > 0 ? warning : "") + text + form + noted };
  });
  // What was noted on scans does not say what they hold.
  if (!texts.some(({ isPageText }) => isPageText)) throw new Error(PDF_WITHOUT_TEXT);
  return texts
    .map(({ text }) => text)
    .join("\n\n")
    .trim();
}

const isFilledIn = ({ kind }: PdfNote): boolean => kind === "field" || kind === "choice";

/** One field can stand in several places. */
const linesOf = (notes: readonly PdfNote[]): string =>
  [...new Set(notes.map(({ label, text }) => (label ? `${label}：${text}` : text)))].join("\n");

async function readPages(bytes: Uint8Array): Promise<Page[]> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const library = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
  // The library may take over the buffer it is given, so it gets a copy and the caller's bytes
  // stay usable.
  const opening = getDocument({
    data: Uint8Array.from(bytes),
    // Many Chinese documents only name their character set; without these tables they seem to hold no text.
    cMapUrl: `${library}/cmaps/`,
    disableFontFace: true,
    verbosity: VerbosityLevel.ERRORS,
  });
  const pages: Page[] = [];
  try {
    const document = await opening.promise;
    const annotations = ((await document.getAnnotationsByType(new Set(notedTypes), new Set())) ??
      []) as PdfAnnotation[];
    // Annotations count pages from 0, `getPage` from 1.
    const ofPage = Map.groupBy(annotations, ({ pageIndex }) => pageIndex);
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      // Items without `str` only mark the structure of the content and carry no text.
      const texts = items.flatMap((item) => ("str" in item ? [{ ...item, str: withWholeLetters(item.str) }] : []));
      pages.push({
        runs: withRaisedRuns(texts),
        annotations: ofPage.get(number - 1) ?? [],
      });
    }
    return pages;
  } catch (error) {
    // Whatever else fails, on opening or on a later page, is reported as a damaged file, with the
    // error itself kept as the cause.
    const isLocked = error instanceof Error && error.name === "PasswordException";
    throw new Error(isLocked ? "PDF 附件有密码保护，请去掉密码后重试" : "PDF 附件已损坏，无法解析", { cause: error });
  } finally {
    // Releases the library's worker and document on failure too.
    await opening.destroy();
  }
}
