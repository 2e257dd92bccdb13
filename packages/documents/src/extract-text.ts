import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { TEXT_TOO_LONG } from "@riziro/shared/failures";
import { decodePlainText } from "@riziro/shared/text-encoding";
import { documentKindOf, type DocumentKind } from "./document-types";
import { extractLegacyWordText } from "./legacy-word-text";
import { extractOfficeText } from "./office";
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
  wps(bytes, extension) {
    try {
      return extractOfficeText(bytes);
    } catch (error) {
      throw new Error(`暂不支持解析 ${extension} 原生格式，请在 WPS 中另存为 DOCX/XLSX/PPTX 或 PDF 后重试`, {
        cause: error,
      });
    }
  },
  rtf(bytes) {
    const text = rtfToPlainText(bytes.toString("latin1"));
    if (!text) throw new Error("RTF 文档解析后内容为空，请在编辑器中另存为 DOCX 或 PDF 后重试");
    return text;
  },
};

/** Takes as long and as much memory as the file makes it: a host asks `createDocumentReader` instead. */
export async function extractTextFromFile(path: string): Promise<string> {
  const text = await readers[documentKindOf(path) ?? "text"](await readFile(path), extname(path).toLowerCase());
  if (text.length > MAX_TEXT_LENGTH) throw new Error(TEXT_TOO_LONG);
  return text;
}
