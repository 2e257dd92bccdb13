import { ClosedDocumentError } from "./office/archive";
import { wordsOf } from "./web-page";

/** Left to itself, the library turns Chinese quotation marks and dashes into ASCII. Its types lack the option. */
const asWritten = { filterUnicode: false, includeHeadersAndFooters: false };
type ReadStory = (options: typeof asWritten) => string;

/** The body, then what Word keeps apart from it: text boxes, footnotes and endnotes. */
export async function extractLegacyWordText(bytes: Buffer): Promise<string> {
  const { default: WordExtractor } = await import("word-extractor");
  try {
    const document: Record<"getBody" | "getTextboxes" | "getFootnotes" | "getEndnotes", ReadStory> =
      await new WordExtractor().extract(bytes);
    const others = (["getTextboxes", "getFootnotes", "getEndnotes"] as const).map((story) =>
      document[story](asWritten).trim(),
    );
    const body = (await bodyOf(bytes)) ?? document.getBody(asWritten).trim();
    return [body, ...others].filter(Boolean).join("\n\n");
  } catch (error) {
    if (error instanceof ClosedDocumentError) throw error;
    throw new Error("无法解析这个 Word/WPS 文档，请另存为 DOCX 或 PDF 后重试", { cause: error });
  }
}

/** With what only its look tells: numbers of paragraphs, exponents. Undefined for files from before 1997. */
async function bodyOf(bytes: Buffer): Promise<string | undefined> {
  const { wordBinaryMarkup } = await import("./preview/word-binary");
  try {
    return await wordsOf(wordBinaryMarkup(bytes));
  } catch (error) {
    if (error instanceof ClosedDocumentError) throw error;
    return undefined;
  }
}
