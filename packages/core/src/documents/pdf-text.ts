/*
 * Gets the text of a PDF through pdfjs-dist, page by page, with a blank line between pages.
 * Locked, damaged and textless files each end in an error with its own sentence.
 */
import { createRequire } from "node:module";
import { dirname } from "node:path";

export async function extractPdfText(bytes: Uint8Array): Promise<string> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const library = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
  const opening = getDocument({
    data: Uint8Array.from(bytes),
    // Many Chinese documents only name their character set; without these tables they seem to hold no text.
    cMapUrl: `${library}/cmaps/`,
    disableFontFace: true,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  });
  const pages: string[] = [];
  try {
    const document = await opening.promise;
    for (let number = 1; number <= document.numPages; number++) {
      const { items } = await (await document.getPage(number)).getTextContent();
      // Items without `str` hold no words and add nothing; a line break comes only where the
      // library marks the end of a line.
      pages.push(items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join(""));
    }
  } catch (error) {
    const isLocked = error instanceof Error && error.name === "PasswordException";
    throw new Error(isLocked ? "PDF 附件有密码保护，请去掉密码后重试" : "PDF 附件已损坏，无法解析", { cause: error });
  } finally {
    // The loading task is destroyed, not the document, because there is no document when opening
    // has failed.
    await opening.destroy();
  }
  const text = pages.join("\n\n").trim();
  if (!text) throw new Error("PDF 附件没有可提取的文本（不含 OCR）");
  return text;
}
