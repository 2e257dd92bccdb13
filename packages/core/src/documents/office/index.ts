/*
 * Gets plain text out of a zipped office document, or audits a deck held in one. Both exported
 * functions hand their bytes to withArchive, which opens them and turns what is thrown during the
 * read into one sentence for the user. Text extraction picks its reader by the parts the archive
 * holds, and the reader gets the words of each part.
 */
import { auditPptxPackage, type DeckAudit, type DeckVisualPlan } from "@riziro/shared/visualizations";
import { ArchiveTooLargeError, openArchive, type Archive } from "./archive";
import { flowingText } from "./flowing-text";
import { WORKBOOK, workbookText } from "./workbook-text";

const PRESENTATION = "ppt/presentation.xml";
const isRun = (element: string) => element === "t";

/** What a file is shows in its parts, whatever its name says. */
const readers: Record<string, (archive: Archive) => string> = {
  "word/document.xml": (archive) =>
    ["document", "footnotes", "endnotes"].map((part) => flowingText(archive, `word/${part}.xml`, isRun)).join("\n\n"),
  [WORKBOOK]: workbookText,
  [PRESENTATION]: presentationText,
  "content.xml": (archive) =>
    flowingText(archive, "content.xml", (element) => /^(p|h|span|a|ruby-base)$/.test(element)),
};

export function extractOfficeText(bytes: Uint8Array): string {
  return withArchive(bytes, (archive) => {
    // Entries are tried in the order they stand in `readers`, so the first part found decides. The
    // empty array leaves `read` undefined when none is there.
    const [, read] = Object.entries(readers).find(([part]) => archive.has(part)) ?? [];
    if (!read) throw new Error("压缩包里没有文档");
    return read(archive).trim();
  });
}

export function auditDeck(filePath: string, bytes: Uint8Array, plan?: DeckVisualPlan): Promise<DeckAudit> {
  return withArchive(bytes, ({ entryNames, readText }) => auditPptxPackage({ filePath, entryNames, readText }, plan));
}

function withArchive<Result>(bytes: Uint8Array, read: (archive: Archive) => Result): Result {
  try {
    return read(openArchive(bytes));
  } catch (error) {
    // Passed on as it is, so that a file over the limit is not reported as damaged.
    if (error instanceof ArchiveTooLargeError) throw error;
    throw new Error("文档已损坏或有密码保护，无法解析", { cause: error });
  }
}

/** Slides in the order in which they are shown, each with its notes. */
function presentationText(archive: Archive): string {
  const relations = archive.relationsOf(PRESENTATION);
  const slides: string[] = [];
  archive.walk(PRESENTATION, {
    open(name, attributes) {
      // An `r:id` without a relation gives undefined, and that slide is skipped.
      const slide = name === "sldId" && relations.get(attributes["r:id"]);
      if (!slide) return;
      const notes = [...archive.relationsOf(slide).values()].filter((part) => part.includes("/notesSlides/"));
      slides.push([slide, ...notes].map((part) => flowingText(archive, part, isRun)).join("\n"));
    },
  });
  return slides.join("\n\n");
}
