import { PHONETIC_GUIDE } from "./phonetic-guide";

const RESULT_OF_FIELD = 0x14;
/** Left to itself, the library turns Chinese quotation marks and dashes into ASCII. Its types lack the option. */
const asWritten = { filterUnicode: false, includeHeadersAndFooters: false };
type ReadStory = (options: typeof asWritten) => string;

/** The body, then what Word keeps apart from it: text boxes, footnotes and endnotes. */
export async function extractLegacyWordText(bytes: Buffer): Promise<string> {
  const { default: WordExtractor } = await import("word-extractor");
  try {
    const document: Record<"getBody" | "getTextboxes" | "getFootnotes" | "getEndnotes", ReadStory> =
      await new WordExtractor().extract(withGuidedWords(bytes));
    const stories = (["getBody", "getTextboxes", "getFootnotes", "getEndnotes"] as const).map((story) =>
      document[story](asWritten).trim(),
    );
    return stories.filter(Boolean).join("\n\n");
  } catch (error) {
    throw new Error("无法解析这个 Word/WPS 文档，请另存为 DOCX 或 PDF 后重试", { cause: error });
  }
}

/**
 * Of a field the library keeps the result alone, and a phonetic guide has none: its word would be lost. So the word is
 * made the result, in place, for the file's tables count on every position.
 */
function withGuidedWords(bytes: Buffer): Buffer {
  const changed = Buffer.from(bytes);
  for (const start of [0, 1]) {
    for (const field of bytes.toString("utf16le", start).matchAll(new RegExp(PHONETIC_GUIDE, "gud"))) {
      const [from, to] = field.indices![1]!;
      changed.writeUInt16LE(RESULT_OF_FIELD, start + (from - 1) * 2);
      changed.writeUInt16LE(0, start + to * 2);
    }
  }
  return changed;
}
