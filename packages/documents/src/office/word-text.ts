/*
 * Turns the parts of a Word archive into one text and adds what stands in the markup rather than
 * in the words: clause numbers, note numbers, comments, change marks, charts and diagrams.
 * `wordText` holds what the parts share, and its inner `read` walks one part with paragraph, run
 * and field state of its own. The body has to be read before the notes, because a reference there
 * gives a note the number that its text is later printed with.
 */
import { withEnclosedCharacters } from "@riziro/shared/enclosed-characters";
import { changeMarks } from "../change-marks";
import { FORMULA_PICTURE, isFormulaProgram } from "../formula-picture";
import { walkXml, type Archive, type Attributes } from "./archive";
import { chartText } from "./chart-text";
import { createClauseNumbers, type Numbered } from "./clause-numbers";
import { diagramText } from "./diagram-text";
import { fieldText } from "./equation-field";
import { flowingText, type Additions } from "./flowing-text";
import { symbolText } from "./symbol-fonts";

const DOCUMENT = "word/document.xml";

/** Each note is told at its place, and before its own text. */
const notes: Readonly<Record<string, string>> = { footnote: "脚注", endnote: "尾注" };

/**
 * A contract under negotiation reads as it would on paper: with the numbers of its clauses, its headers, and with what
 * somebody proposes or remarks marked as such. Otherwise it would look agreed.
 */
export function wordText(archive: Archive): string {
  const relations = archive.relationsOf(DOCUMENT);
  const numberOf = createClauseNumbers(archive);
  const comments = readComments(archive);
  /** The notes' numbers on paper, by kind and id: they are counted where they are referred to. */
  const noteNumbers = new Map<string, number>();

  function read(part: string): string {
    let own: Numbered = {};
    let style: string | undefined;
    /** What the paragraph was like before somebody proposed to change it. */
    let formerDepth = 0;
    // Undefined outside of `r`, so a `vanish` among the properties of a paragraph mark opens no
    // hidden mark that nothing would close.
    let run: "seen" | "hidden" | undefined;
    /** What the open fields are to do, as long as they have no result. */
    const fields: string[] = [];
    const additions: Additions = {
      open(name, attributes) {
        // The former properties repeat `pPr` and its children inside the current ones. While the
        // depth is above 0 they must neither overwrite `own` and `style` nor ask for a number.
        if (name === "pPrChange") formerDepth++;
        if (name === "p") [own, style] = [{}, undefined];
        if (name === "r") run = "seen";
        if (name === "vanish" && run === "seen" && !/^(0|false)$/.test(attributes["w:val"] ?? "")) {
          run = "hidden";
          return changeMarks.hidden![0];
        }
        if (changeMarks[name]) return changeMarks[name][0];
        if (name === "fldChar") return fieldSigns(attributes["w:fldCharType"]);
        if (name === "sym") return symbolText(attributes["w:font"], attributes["w:char"]);
        if (name === "OLEObject" && isFormulaProgram(attributes.ProgID)) return FORMULA_PICTURE;
        const [, note = "", isReference] = /^(footnote|endnote)(Reference)?$/.exec(name) ?? [];
        if (notes[note]) {
          const key = `${note} ${attributes["w:id"]}`;
          // The first footnote referred to, say with id 2, is stored as "footnote 2" with number 1
          // and shows as [脚注 1]; its text finds the same key later. A reference with a custom mark
          // stores no number and shows no label.
          if (isReference && !attributes["w:customMarkFollows"]) noteNumbers.set(key, countOf(note) + 1);
          return noteNumbers.has(key) ? `[${notes[note]} ${noteNumbers.get(key)}]${isReference ? "" : " "}` : "";
        }
        if (name === "commentReference") return comments.get(attributes["w:id"] ?? "") ?? "";
        if (name === "chart" && relations.has(attributes["r:id"])) {
          return `\n${chartText(archive, relations.get(attributes["r:id"])!)}\n`;
        }
        if (name === "relIds" && relations.has(attributes["r:dm"])) {
          return `\n${diagramText(archive, relations.get(attributes["r:dm"])!)}\n`;
        }
        if (formerDepth === 0) noteNumber(name, attributes);
        return "";
      },
      close(name) {
        if (name === "pPrChange") formerDepth--;
        if (name === "r") {
          // `vanish` comes before the words of its run, so the mark opened there encloses them
          // when it is closed at the run's end.
          const end = run === "hidden" ? changeMarks.hidden![1] : "";
          run = undefined;
          return end;
        }
        if (changeMarks[name]) return changeMarks[name][1];
        if (name !== "pPr" || formerDepth > 0) return "";
        const number = numberOf(own, style);
        return number && `${number} `;
      },
      text(text, parent) {
        if (parent === "instrText" && fields.length > 0) fields[fields.length - 1] += text;
      },
    };
    const countOf = (note: string) => [...noteNumbers.keys()].filter((key) => key.startsWith(note)).length;
    // Fields nest, so their instructions form a stack. At "separate" a stored result follows as
    // ordinary text and the instruction is emptied; at "end" `fieldText` thus has something to
    // work on just where a field brought no result.
    function fieldSigns(kind = ""): string {
      if (kind === "begin") fields.push("");
      if (kind === "separate") fields[fields.length - 1] = "";
      return (kind === "end" && fieldText(fields.pop() ?? "")) || "";
    }
    function noteNumber(name: string, { "w:val": value }: Attributes): void {
      if (name === "pStyle") style = value;
      if (name === "numId") own.list = value;
      if (name === "ilvl") own.depth = Number(value);
    }
    // Passes a part through `withEnclosedCharacters` before it is parsed, and skips one that the
    // archive lacks, such as the endnotes of a document without any.
    const legible: Archive = {
      ...archive,
      walk: (name, visitor) => archive.has(name) && walkXml(withEnclosedCharacters(archive.readText(name)), visitor),
    };
    return flowingText(legible, part, (element) => element === "t" || element === "delText", additions).trim();
  }

  const around = (kind: string, name: string) => {
    // Sections can share a header or repeat its words, so first the parts and then their texts are
    // made unique: three headers with equal text give one line.
    const parts = [...new Set(relations.values())].filter((part) => part.startsWith(`word/${kind}`));
    return [...new Set(parts.map(read))].flatMap((text) => (text ? [`[${name}] ${text}`] : [])).join("\n");
  };
  return [
    around("header", "页眉"),
    read(DOCUMENT),
    read("word/footnotes.xml"),
    read("word/endnotes.xml"),
    around("footer", "页脚"),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** By their numbers. */
function readComments(archive: Archive): Map<string, string> {
  const comments = new Map<string, string>();
  let id = "";
  archive.walk("word/comments.xml", {
    open(name, attributes) {
      if (name !== "comment") return;
      id = attributes["w:id"] ?? "";
      comments.set(id, `[批注 ${attributes["w:author"] ?? ""}：`);
    },
    // The entry grows under one `id`: "[批注 甲：" at the start, then the words, and the bracket here.
    close: (name) => name === "comment" && comments.set(id, `${comments.get(id)}]`),
    text: (text, parent) => parent === "t" && comments.set(id, comments.get(id) + text),
  });
  return comments;
}
