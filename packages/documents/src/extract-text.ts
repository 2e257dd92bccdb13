import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { TEXT_TOO_LONG } from "@riziro/shared/failures";
import { decodePlainText, encodingOfText } from "@riziro/shared/text-encoding";
import { documentKindOf, type DocumentKind } from "./document-types";
import { extractLegacyWordText } from "./legacy-word-text";
import { extractOfficeText } from "./office";
import { ClosedDocumentError } from "./office/archive";
import { extractPdfText } from "./pdf";
import { rtfToPlainText } from "./rtf-text";

/** Far more than any model takes in. Sent along, it would make every later question of a conversation fail. */
const MAX_TEXT_LENGTH = 5_000_000;

const readers: Record<DocumentKind, (bytes: Buffer, extension: string) => string | Promise<string>> = {
  pdf: extractPdfText,
  office: extractOfficeText,
  text: decodePlainText,
  "legacy-word"(bytes) {
    // Programs that export "Word" files often write RTF or the newer format under that name.
    if (bytes.toString("latin1", 0, 5) === "{\\rtf") return readers.rtf(bytes, ".rtf");
    return bytes.toString("latin1", 0, 2) === "PK" ? extractOfficeText(bytes) : extractLegacyWordText(bytes);
  },
  "legacy-sheets": (bytes, extension) =>
    readLegacy(bytes, extension, async () => {
      const { inNewFormat } = await import("./preview/workbook-binary");
      return extractOfficeText(inNewFormat(bytes));
    }),
  "legacy-slides": (bytes, extension) =>
    readLegacy(bytes, extension, async () => (await import("./preview/slides-binary")).slidesBinaryText(bytes)),
  rtf(bytes) {
    const text = rtfToPlainText(bytes.toString("latin1"));
    if (!text) throw new Error("RTF 文档解析后内容为空，请在编辑器中另存为 DOCX 或 PDF 后重试");
    return text;
  },
};

/** Under these names programs also write the newer formats, web pages and lines of text. */
async function readLegacy(bytes: Buffer, extension: string, read: () => Promise<string>): Promise<string> {
  const isText = encodingOfText(bytes) !== undefined;
  const isFromWps = /^\.(ett?|dp[st])$/.test(extension);
  if (isText && !isFromWps) return decodePlainText(bytes);
  try {
    return isText || bytes.toString("latin1", 0, 2) === "PK" ? extractOfficeText(bytes) : await read();
  } catch (error) {
    if (error instanceof ClosedDocumentError) throw error;
    const reason = isFromWps ? `暂不支持解析 ${extension} 原生格式，请在 WPS 中` : "文件已损坏或有密码保护，请";
    throw new Error(`${reason}另存为 DOCX/XLSX/PPTX 或 PDF 后重试`, { cause: error });
  }
}

/** Takes as long and as much memory as the file makes it: a host asks `createDocumentReader` instead. */
export async function extractTextFromFile(path: string): Promise<string> {
  const text = await readers[documentKindOf(path) ?? "text"](await readFile(path), extname(path).toLowerCase());
  if (text.length > MAX_TEXT_LENGTH) throw new Error(TEXT_TOO_LONG);
  return text;
}
