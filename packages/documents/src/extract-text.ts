import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { TEXT_TOO_LONG } from "@riziro/shared/failures";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import { documentKindOf, type DocumentKind } from "./document-types";
import { extractLegacyWordText } from "./legacy-word-text";
import { extractOfficeText } from "./office";
import { ClosedDocumentError } from "./office/archive";
import { extractPdfText } from "./pdf";
import { pageIn, wordsOf } from "./web-page";

/** Far more than any model takes in. Sent along, it would make every later question of a conversation fail. */
const MAX_TEXT_LENGTH = 5_000_000;

const readers: Record<DocumentKind, (bytes: Buffer, extension: string) => string | Promise<string>> = {
  pdf: extractPdfText,
  office: extractOfficeText,
  text: decodePlainText,
  "legacy-word": (bytes) => (isPacked(bytes) ? extractOfficeText(bytes) : extractLegacyWordText(bytes)),
  "legacy-sheets": (bytes, extension) =>
    orSayWhy(extension, async () => {
      if (isPacked(bytes)) return extractOfficeText(bytes);
      const { inNewFormat } = await import("./preview/workbook-binary");
      return extractOfficeText(inNewFormat(bytes));
    }),
  "legacy-slides": (bytes, extension) =>
    orSayWhy(extension, async () => {
      if (isPacked(bytes)) return extractOfficeText(bytes);
      return (await import("./preview/slides-binary")).slidesBinaryText(bytes);
    }),
  async rtf(bytes) {
    const { rtfMarkup } = await import("./preview/rtf-markup");
    const text = await wordsOf(rtfMarkup(bytes.toString("latin1")));
    if (!text) throw new Error("RTF 文档解析后内容为空，请在编辑器中另存为 DOCX 或 PDF 后重试");
    return text;
  },
};

/** As the newer formats are, which programs also write under the names of the old ones. */
const isPacked = (bytes: Buffer) => bytes.toString("latin1", 0, 2) === "PK";

async function orSayWhy(extension: string, read: () => Promise<string>): Promise<string> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof ClosedDocumentError) throw error;
    const isFromWps = /^\.(ett?|dp[st])$/.test(extension);
    const reason = isFromWps ? `暂不支持解析 ${extension} 原生格式，请在 WPS 中` : "文件已损坏或有密码保护，请";
    throw new Error(`${reason}另存为 DOCX/XLSX/PPTX 或 PDF 后重试`, { cause: error });
  }
}

/** Programs also write RTF, web pages and lines of text under the names of old formats. Undefined for what is none of these. */
async function textUnderOldName(bytes: Buffer): Promise<string | undefined> {
  if (bytes.toString("latin1", 0, 5) === "{\\rtf") return readers.rtf(bytes, ".rtf");
  const page = await pageIn(bytes);
  if (page !== undefined) return wordsOf(page);
  const text = encodingOfText(bytes) && decodePlainText(bytes);
  // A text that is still markup comes from a workbook.
  return text?.trimStart().startsWith("<") ? undefined : text;
}

/** Of letters, invoices, books and other files those that a person sees in their preview. */
async function shownWords(path: string): Promise<string | undefined> {
  const { previewOf, showsWords } = await import("./preview");
  return showsWords(path) ? wordsOf((await previewOf(path, "")).html) : undefined;
}

/** Takes as long and as much memory as the file makes it: a host asks `createDocumentReader` instead. */
export async function extractTextFromFile(path: string): Promise<string> {
  const bytes = await readFile(path);
  const kind = documentKindOf(path);
  const known = kind?.startsWith("legacy-") ? await textUnderOldName(bytes) : kind ? undefined : await shownWords(path);
  const text = known ?? (await readers[kind ?? "text"](bytes, extname(path).toLowerCase()));
  if (text.length > MAX_TEXT_LENGTH) throw new Error(TEXT_TOO_LONG);
  return text;
}
