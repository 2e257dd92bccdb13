/*
 * Turns the bytes of an office file into plain text, choosing the reader by the parts found in the
 * archive. Work that starts from bytes goes through `withArchive`, which also settles which errors
 * a caller sees. Presentations are read here: the slides are put in order first, then each gives
 * its text, followed by its charts, diagrams, notes and comments. Word, workbook and OpenDocument
 * files are handed to their own readers. `slideTexts` expects an archive that is already open.
 */
import { auditPptxPackage, type DeckAudit, type DeckVisualPlan } from "@riziro/shared/decks";
import { ClosedDocumentError, openArchive, type Archive } from "./archive";
import { chartText } from "./chart-text";
import { diagramText, isDiagram } from "./diagram-text";
import { flowingText } from "./flowing-text";
import { openDocumentText } from "./open-document-text";
import { wordText } from "./word-text";
import { WORKBOOK, workbookText } from "./workbook-text";

export { contentOfObject } from "./open-document-text";
export { eachSheet } from "./workbook-text";

const PRESENTATION = "ppt/presentation.xml";
const isRun = (element: string) => element === "t";

/** What a file is shows in its parts, whatever its name says. */
const readers: Record<string, (archive: Archive) => string> = {
  "word/document.xml": wordText,
  [WORKBOOK]: workbookText,
  [PRESENTATION]: presentationText,
  "content.xml": openDocumentText,
};

export function extractOfficeText(bytes: Uint8Array): string {
  return withArchive(bytes, (archive) => {
    // The first entry of `readers` whose part exists decides, so their order matters if an archive
    // holds several.
    const [, read] = Object.entries(readers).find(([part]) => archive.has(part)) ?? [];
    // Thrown inside `withArchive`, so the caller gets the general message there, with this error
    // as its cause.
    if (!read) throw new Error("压缩包里没有文档");
    return read(archive).trim();
  });
}

export function auditDeck(filePath: string, bytes: Uint8Array, plan?: DeckVisualPlan): Promise<DeckAudit> {
  return withArchive(bytes, ({ entryNames, readText }) => auditPptxPackage({ filePath, entryNames, readText }, plan));
}

/**
 * Covers errors of `read` as well as those of opening. When `read` answers a promise, as in
 * `auditDeck`, a later rejection reaches the caller unchanged.
 */
export function withArchive<Result>(bytes: Uint8Array, read: (archive: Archive) => Result): Result {
  try {
    return read(openArchive(bytes));
  } catch (error) {
    // Keeps its class, by which callers can tell it from a damaged file.
    if (error instanceof ClosedDocumentError) throw error;
    throw new Error("文档已损坏或有密码保护，无法解析", { cause: error });
  }
}

function presentationText(archive: Archive): string {
  // Comments name their authors only by id, so the names are gathered once for the whole deck.
  const authors = commentAuthors(archive);
  const slides = slideParts(archive).map((slide) => {
    const others = [...archive.relationsOf(slide).values()];
    const notes = others.filter((part) => part.includes("/notesSlides/"));
    const charts = others.filter((part) => /\/charts\/chart\d*\.xml$/.test(part));
    let isHidden = false;
    // Only an explicit "0" or "false" hides a slide; without `show` it is visible. A hidden slide
    // is still read, under a mark.
    archive.walk(slide, { open: (name, { show = "" }) => name === "sld" && (isHidden = /^(0|false)$/.test(show)) });
    return [
      ...(isHidden ? ["[隐藏的幻灯片]"] : []),
      flowingText(archive, slide, isRun),
      ...charts.map((part) => chartText(archive, part)),
      ...others.filter(isDiagram).map((part) => diagramText(archive, part)),
      ...notes.map((part) => flowingText(archive, part, isRun)),
      ...others.filter((part) => part.includes("/comments/")).flatMap((part) => commentsIn(archive, part, authors)),
    ].join("\n");
  });
  return slides.join("\n\n");
}

function commentAuthors(archive: Archive): Map<string | undefined, string> {
  const authors = new Map<string | undefined, string>();
  // Both lists fill one map; for an id found twice the later name stands.
  for (const part of ["ppt/commentAuthors.xml", "ppt/authors.xml"]) {
    archive.walk(part, {
      open: (name, { id, name: author = "" }) => /^(cmAuthor|author)$/.test(name) && authors.set(id, author),
    });
  }
  return authors;
}

/** Newer versions of PowerPoint write the answers to a comment into it, and its words as paragraphs. */
function commentsIn(archive: Archive, part: string, authors: ReadonlyMap<string | undefined, string>): string[] {
  const comments: { author: string; text: string }[] = [];
  // A stack of the same objects that `comments` holds: text added to the innermost one shows up
  // there. An answer inside a comment thus gets its own entry after it, and popping loses nothing.
  const open: { author: string; text: string }[] = [];
  const holdsOne = (name: string) => name === "cm" || name === "reply";
  archive.walk(part, {
    open(name, { authorId }) {
      if (!holdsOne(name)) return;
      open.push({ author: authors.get(authorId) ?? "", text: "" });
      comments.push(open.at(-1)!);
    },
    close: (name) => holdsOne(name) && open.pop(),
    text: (text, parent) => (parent === "text" || isRun(parent)) && open.length > 0 && (open.at(-1)!.text += text),
  });
  // White space is folded so that each comment stays on one line.
  return comments.map(({ author, text }) => `[批注 ${author}：${text.trim().replace(/\s+/g, " ")}]`);
}

/** The paragraphs of each slide, without those that are empty. */
export const slideTexts = (archive: Archive): string[][] =>
  slideParts(archive).map((slide) =>
    flowingText(archive, slide, isRun)
      .split("\n")
      .filter((line) => line.trim()),
  );

/** In the order in which they are shown, or by their numbers when the deck does not tell it. */
function slideParts(archive: Archive): string[] {
  const relations = archive.relationsOf(PRESENTATION);
  const slides: string[] = [];
  archive.walk(PRESENTATION, {
    open(name, attributes) {
      // `r:id` is asked first, as it is the one that names a relation. An entry that leads to no
      // part is skipped.
      const slide = name === "sldId" && relations.get(attributes["r:id"] ?? attributes.id);
      if (slide) slides.push(slide);
    },
  });
  if (slides.length > 0) return slides;
  // Other parts give NaN, which fails the test `> 0` below. Comparing numbers puts slide10 after
  // slide2, where comparing names would not.
  const numberOf = (part: string) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(part)?.[1]);
  return archive.entryNames.filter((part) => numberOf(part) > 0).sort((a, b) => numberOf(a) - numberOf(b));
}
