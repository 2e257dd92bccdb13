import { messageOf } from "@riziro/shared";

/** The words of a document. What it throws is a sentence for people. */
export type ExtractText = (path: string) => Promise<string>;

/** For the descriptions of tools. */
export const LEGIBLE_DOCUMENTS = "Word, Excel, PowerPoint, WPS, RTF, PDF and OFD files, letters and books";

/** Such files are text, in which Chinese stands as Base64 or as numbers. */
export const hasCodedWords = (path: string): boolean => /\.(eml|mbox|rtf)$/i.test(path);

const NO_WORDS = "这个文件读不出文字，请用相应的 Skill、命令或脚本";

export const DOCUMENT_NOTE = "[以上是文档里的文字，不含版式。修改用相应的 Skill，不要用 edit 和 write。]";

/** What it throws tells an agent what to do instead. */
export const extractWords = (extractText: ExtractText, path: string): Promise<string> =>
  extractText(path).catch((error: unknown) => {
    throw new Error(`${NO_WORDS}（${messageOf(error)}）: ${path}`);
  });
