/*
 * Turns a file on disk into HTML for its preview. The ending picks a format, the first bytes may
 * correct it, and the reader of that format does the drawing. Formats that are archives go through
 * packed, which opens the archive around its reader. When a reader fails, previewOf falls back to
 * the bare text if the file is of a known document kind, and reports the failure along with it. A
 * new format needs an entry both in readers and in extensionsOf, which the compiler checks.
 */
import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { messageOf } from "@riziro/shared";
import type { EndingsIn, HostReadEnding } from "@riziro/shared/preview";
import type { DocumentPreview } from "../document-reader";
import { documentKindOf } from "../document-types";
import { extractTextFromFile } from "../extract-text";
import { contentOfObject, eachSheet, slideTexts, withArchive } from "../office";
import { ClosedDocumentError, walkXml, type Archive } from "../office/archive";
import { pageIn } from "../web-page";
import { avroMarkup, parquetMarkup } from "./data-tables";
import { cursorMarkup, heicMarkup, jpegXlMarkup, photoshopMarkup, tiffMarkup } from "./pictures";
import { bookMarkup } from "./book";
import { fixedPagesMarkup } from "./fixed-pages";
import { letterMarkup, mailboxMarkup, outlookMarkup } from "./mail";
import { block, escaped, pictureAddress, textMarkup } from "./markup";
import { mindMapMarkup } from "./mind-map";
import { postScriptMarkup } from "./post-script";
import { printedPagesMarkup } from "./printed-pages";
import { openDocumentMarkup } from "./open-document";
import { rtfMarkup } from "./rtf-markup";
import { collectSheet, limits, sheetsMarkup, sheetsText, type Sheet } from "./sheets-markup";
import { slidesBinaryMarkup } from "./slides-binary";
import { slidesMarkup } from "./slides-markup";
import { wordBinaryMarkup } from "./word-binary";

/**
 * A bare string is markup alone; a DocumentPreview also brings the text along. previewOf evens out
 * the difference.
 */
type Reader = (bytes: Buffer, title: string) => string | DocumentPreview | Promise<string>;

/**
 * Makes a reader of archives into one of bytes. The inner reader has to finish its work before it
 * returns, as its type without a Promise says.
 */
const packed =
  (read: (archive: Archive, title: string) => string | DocumentPreview): Reader =>
  (bytes, title) =>
    withArchive(bytes, (archive) => read(archive, title));

const readers = {
  word: (bytes: Buffer) => wordBinaryMarkup(bytes),
  slides: (bytes: Buffer) => slidesBinaryMarkup(bytes),
  // Imported only when such a file is opened, so that its code doesn't burden the other previews.
  workbook: async (bytes: Buffer, title: string) => (await import("./workbook-binary")).workbookMarkup(bytes, title),
  docx: wordMarkup,
  xlsx: packed(workbookPreview),
  pptx: packed((archive, title) => slidesMarkup(title, slideTexts(archive))),
  openDocument: (bytes: Buffer) => openDocument(bytes),
  // In latin1 each byte is one character, which leaves the decoding of other encodings to the RTF
  // reader. Where it finds nothing, the notice for an empty document stands in.
  rtf: (bytes: Buffer) => rtfMarkup(bytes.toString("latin1")) || textMarkup(""),
  letter: letterMarkup,
  mailbox: mailboxMarkup,
  outlook: outlookMarkup,
  book: packed(bookMarkup),
  tiff: tiffMarkup,
  heic: heicMarkup,
  jpegXl: jpegXlMarkup,
  photoshop: photoshopMarkup,
  cursor: cursorMarkup,
  parquet: parquetMarkup,
  avro: avroMarkup,
  webArchive: async (bytes: Buffer) => (await import("./web-archive")).webArchiveMarkup(bytes),
  mindMap: packed(mindMapMarkup),
  fixedPages: packed(fixedPagesMarkup),
  printedPages: packed(printedPagesMarkup),
  postScript: postScriptMarkup,
  keynote: packed(keynoteMarkup),
} satisfies Record<string, Reader>;

type Format = keyof typeof readers;

/**
 * Endings without their dot, parted by single spaces: the map below splits at exactly one. An
 * ending listed twice would go to the later format.
 */
const extensionsOf = {
  word: "doc dot wps wpt",
  slides: "ppt pps pot dps dpt",
  workbook: "xls xlt xlsb xlsm xltx xltm et ett ods fods numbers",
  docx: "docx docm dotx dotm",
  xlsx: "xlsx",
  pptx: "pptx pptm potx potm ppsx ppsm",
  openDocument: "odt fodt odp fodp",
  rtf: "rtf",
  letter: "eml",
  mailbox: "mbox",
  outlook: "msg",
  book: "epub",
  tiff: "tif tiff",
  heic: "heic heif",
  jpegXl: "jxl",
  photoshop: "psb psd",
  cursor: "cur",
  parquet: "parquet",
  avro: "avro",
  webArchive: "webarchive",
  mindMap: "xmind",
  fixedPages: "ofd",
  printedPages: "xps oxps",
  postScript: "eps ps",
  keynote: "key",
} as const satisfies Record<Format, string>;
/** What the catalog of previews promises, and nothing here reads: the compiler names it below. */
type Unread = Exclude<HostReadEnding, `.${EndingsIn<(typeof extensionsOf)[Format]>}`>;
/**
 * If an ending is promised but not listed, Unread is no longer never, and the map would have to
 * satisfy a text that names the ending: the build stops there. Otherwise the type is unknown,
 * which accepts anything.
 */
const formats = new Map<string, Format>(
  Object.entries(extensionsOf).flatMap(([format, extensions]) =>
    extensions.split(" ").map((extension) => [`.${extension}`, format as Format] as const),
  ),
) satisfies Unread extends never ? unknown : `no reader for ${Unread}`;

/**
 * Formats whose preview is a picture without words that could be read from it.
 */
const picturesAlone: readonly (Format | undefined)[] = [
  "tiff",
  "heic",
  "jpegXl",
  "photoshop",
  "cursor",
  "postScript",
  "keynote",
];

/**
 * Judges by the name alone, without opening the file, so a wrongly named file is answered for by
 * its ending. Unknown endings give false.
 */
export function showsWords(path: string): boolean {
  const format = formats.get(extname(path).toLowerCase());
  return format !== undefined && !picturesAlone.includes(format);
}

/** Programs write one format under another's name: a ".doc" is often RTF or the newer format. */
function formatOf(bytes: Buffer, extension: string): Format | undefined {
  const named = formats.get(extension);
  // Tested before the ending counts for anything, so RTF is recognised under any name, also after
  // leading blanks.
  if (bytes.toString("latin1", 0, 400).trimStart().startsWith("{\\rtf")) return "rtf";
  // "PK" begins a ZIP archive. A ".doc" with it goes to docx and a ".ppt" to pptx; other formats
  // keep the reader of their ending, as that of ".xls" also covers ".xlsx"-like files such as
  // ".xlsm".
  if (bytes.toString("latin1", 0, 2) !== "PK") return named;
  return named === "word" ? "docx" : named === "slides" ? "pptx" : named;
}

/** A document as HTML, without its scripts being any safer than they were: whoever shows it cleans it. */
export async function previewOf(path: string, title: string): Promise<DocumentPreview> {
  const bytes = await readFile(path);
  const extension = extname(path).toLowerCase();
  const format = formatOf(bytes, extension);
  // Files of the legacy kinds may really be web pages, so this is asked before any reader is
  // chosen; undefined means to go on as usual.
  const page = documentKindOf(path)?.startsWith("legacy-") ? await pageIn(bytes) : undefined;
  if (page !== undefined) {
    // Shown with the room that a sheet has: on a page, figures would be broken into two lines.
    return { html: page + (format === "workbook" ? block("office-preview-spreadsheet web-sheet", "") : ""), text: "" };
  }
  if (!format) throw new Error("这种文件还不能预览");
  try {
    // The await has to stand inside the try: returned without it, the promise of a failing reader
    // would pass by the catch.
    const shown = await readers[format](bytes, title);
    return typeof shown === "string" ? { html: shown, text: "" } : shown;
  } catch (error) {
    // Messages in Chinese are written for the reader and shown as they are; others, such as
    // "Invalid XLSX" below, give way to the general sentence and live on as the cause.
    const message = messageOf(error);
    // The libraries' own words are for nobody here.
    const failure = /\p{sc=Han}/u.test(message) ? message : "文件已损坏，或不是它的名称所说的格式";
    const refusal = new Error(failure, { cause: error });
    // No fallback for files that are no known document kind, nor for closed documents: there the
    // refusal is the answer.
    if (!documentKindOf(path) || error instanceof ClosedDocumentError) throw refusal;
    // Of a document that is odd or half broken the words may still be read.
    const text = await extractTextFromFile(path).catch(() => {
      // If the text can't be had either, the first failure is the one reported, not that of the
      // second attempt.
      throw refusal;
    });
    // Goes by the ending, not by the format found. Other documents get their text without heading
    // or frame.
    const kind = { ".xlsx": "spreadsheet", ".pptx": "presentation" }[extension];
    const heading = block("office-preview-title", escaped(title));
    return {
      html: kind ? block(`office-preview office-preview-${kind}`, heading + textMarkup(text)) : textMarkup(text),
      text,
      failure,
    };
  }
}

async function wordMarkup(bytes: Buffer): Promise<string> {
  // Checks what it would unpack to, which the converter does not.
  withArchive(bytes, () => undefined);
  // Only the converter's markup is used; the messages it returns beside it are dropped.
  const { default: mammoth } = await import("mammoth");
  return (await mammoth.convertToHtml({ buffer: bytes })).value;
}

/** Of Apple's own format only the picture of the first page that it brings along. */
function keynoteMarkup({ readBytes }: Archive): string {
  // The larger preview is tried first, then the thumbnail; either may be absent.
  const picture = readBytes("preview.jpg") ?? readBytes("QuickLook/Thumbnail.jpg");
  const address = picture && pictureAddress(picture);
  if (!address) throw new Error("这个文件没有附带预览图片");
  return `${block("office-preview-notice", "仅显示文件附带的封面")}<p><img alt="" src="${address}"></p>`;
}

function workbookPreview(archive: Archive, title: string): DocumentPreview {
  if (!archive.has("xl/workbook.xml")) throw new Error("Invalid XLSX: workbook.xml missing");
  const sheets: Sheet[] = [];
  let count = 0;
  eachSheet(archive, (name) => {
    // Sheets beyond the limit get nothing to collect their rows but are still counted, so
    // sheetsMarkup learns the full number.
    if (++count > limits.sheets) return undefined;
    const { sheet, addRow } = collectSheet(name);
    sheets.push(sheet);
    return addRow;
  });
  if (sheets.length === 0) throw new Error("Invalid XLSX: no worksheet data resolved");
  return { html: sheetsMarkup(title, sheets, count), text: sheetsText(sheets) };
}

function openDocument(bytes: Buffer): string {
  // The flat kinds, such as ".fodt", are one XML text instead of an archive: a single walk covers
  // styles and content, and there are no files to take pictures from.
  if (!bytes.toString("latin1", 0, 2).startsWith("PK")) {
    const xml = bytes.toString("utf8");
    return openDocumentMarkup({ walk: (visitor) => walkXml(xml, visitor), picture: () => undefined });
  }
  return withArchive(bytes, (archive) =>
    openDocumentMarkup({
      // Styles come first, so that the visitor has met them by the time the content refers to
      // them.
      walk(visitor) {
        archive.walk("styles.xml", visitor);
        archive.walk("content.xml", visitor);
      },
      walkObject: (path, visitor) => archive.walk(contentOfObject(path), visitor),
      picture: archive.readBytes,
    }),
  );
}
