import { changeMarks, isSwitchedOn } from "../change-marks";
import { raisedAt, raiseMarks, type Raise } from "../raised-text";
import type { Archive } from "./archive";
import { flowingText, type Additions } from "./flowing-text";
import { createFormulaReader } from "./formula-text";
import { holdsWords } from "./open-document-words";

const isAboutWriter = (element: string) => /^(annotation|tracked-changes)$/.test(element);

export function openDocumentText(archive: Archive): string {
  /** Who has remarked or changed something, and when, has the names of fields. */
  let isRemark = false;
  const remarks: Additions = {
    open: (name) => ((isRemark ||= isAboutWriter(name)), ""),
    close: (name) => ((isRemark &&= !isAboutWriter(name)), ""),
  };
  const isRead = (element: string) => holdsWords(element) && !(isRemark && /^(creator|date)$/.test(element));
  const additions = together(remarks, withFormulas(archive), withOwnLooks(), withProposals(isRead));
  return flowingText(archive, "content.xml", isRead, additions);
}

const together = (...all: readonly Additions[]): Additions => ({
  open: (name, attributes) => all.map((one) => one.open(name, attributes)).join(""),
  close: (name) => all.map((one) => one.close(name)).join(""),
  text: (text, parent) => all.forEach((one) => one.text?.(text, parent)),
});

/** Where OpenDocument keeps it, by the address that the document has for it. */
export const contentOfObject = (address: string): string => `${address.replace(/^\.\//, "")}/content.xml`;

const withFormulas = (archive: Archive): Additions => ({
  open: (name, attributes) =>
    name === "object" ? formulaIn(archive, contentOfObject(attributes["xlink:href"] ?? "")) : "",
  close: () => "",
});

/** A formula of OpenDocument is a document of its own. Empty for a chart or a table. */
function formulaIn(archive: Archive, part: string): string {
  const formula = createFormulaReader();
  let written = "";
  archive.walk(part, {
    open: (name, attributes) => (formula.isOpen() || name === "math") && formula.open(name, attributes),
    text: (text) => formula.isOpen() && formula.text(text),
    close: () => formula.isOpen() && (written = formula.close() ?? written),
  });
  return written && `$${written}$`;
}

/** OpenDocument names the looks of words first, and the words by them. */
function withOwnLooks(): Additions {
  const looks = new Map<string | undefined, { raise?: Raise; isStruck?: boolean }>();
  let style: string | undefined;
  /** What ends with each open element, and whether the words around it are crossed out. */
  const open: { end: string; isAroundStruck: boolean }[] = [];
  let isStruck = false;
  const hasLook = (name: string) => /^(table-cell|p|h|span)$/.test(name);
  return {
    open(name, attributes) {
      if (name === "style") style = attributes["style:name"];
      const raise = raisedAt(attributes["style:text-position"]);
      const line = attributes["style:text-line-through-style"] ?? attributes["style:text-line-through-type"];
      if (raise || line) looks.set(style, { raise, isStruck: line === undefined ? undefined : isSwitchedOn(line) });
      if (!hasLook(name)) return "";

      const look = looks.get(attributes["text:style-name"] ?? attributes["table:style-name"]);
      const isAroundStruck = isStruck;
      isStruck = look?.isStruck ?? isStruck;
      // A cell hands it down to its paragraphs.
      const [before, now] = [name === "span" && isAroundStruck, name !== "table-cell" && isStruck];
      const [begins, ends] = changeMarks.struck!;
      const [turn, turnBack] = before === now ? ["", ""] : now ? [begins, ends] : [ends, begins];
      const [raises, lowers] = name === "span" && look?.raise ? raiseMarks[look.raise] : ["", ""];
      open.push({ end: lowers + turnBack, isAroundStruck });
      return turn + raises;
    },
    close(name) {
      if (!hasLook(name)) return "";
      const { end, isAroundStruck } = open.pop()!;
      isStruck = isAroundStruck;
      return end;
    },
  };
}

/** All proposals stand at the beginning, with the words that they delete; the text only refers to them. */
function withProposals(isRead: (element: string) => boolean): Additions {
  const proposals = new Map<string | undefined, { kind?: string; deleted: string }>();
  let proposal: { kind?: string; deleted: string } | undefined;
  return {
    open(name, attributes) {
      if (name === "changed-region") {
        proposal = { deleted: "" };
        proposals.set(attributes["text:id"] ?? attributes["xml:id"], proposal);
      }
      if (proposal && (name === "insertion" || name === "deletion")) proposal.kind = name;
      const meant = /^change(-start|-end)?$/.test(name) ? proposals.get(attributes["text:change-id"]) : undefined;
      if (meant?.kind === "deletion") return changeMarks.del!.slice(0, 2).join(meant.deleted.trimEnd());
      return (meant?.kind === "insertion" && changeMarks.ins![name === "change-end" ? 1 : 0]) || "";
    },
    close(name) {
      if (name === "changed-region") proposal = undefined;
      if (proposal && name === "p") proposal.deleted += "\n";
      return "";
    },
    text(text, parent) {
      if (proposal && isRead(parent)) proposal.deleted += text;
    },
  };
}
