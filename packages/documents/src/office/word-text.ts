import { withEnclosedCharacters } from "@riziro/shared/enclosed-characters";
import { walkXml, type Archive, type Attributes } from "./archive";
import { chartText } from "./chart-text";
import { createClauseNumbers, type Numbered } from "./clause-numbers";
import { flowingText, type Additions } from "./flowing-text";

const DOCUMENT = "word/document.xml";

/** Signs that no document holds, for where something begins and ends. They become words once neighbours are joined. */
const marks: Readonly<Record<string, readonly [begins: string, ends: string, words: string]>> = {
  ins: ["\u0001", "\u0002", "新增"],
  moveTo: ["\u0001", "\u0002", "新增"],
  del: ["\u0003", "\u0004", "删除"],
  moveFrom: ["\u0003", "\u0004", "删除"],
  hidden: ["\u0005", "\u0006", "隐藏"],
};

/**
 * A contract under negotiation reads as it would on paper: with the numbers of its clauses, its headers, and with what
 * somebody proposes or remarks marked as such. Otherwise it would look agreed.
 */
export function wordText(archive: Archive): string {
  const relations = archive.relationsOf(DOCUMENT);
  const numberOf = createClauseNumbers(archive);
  const comments = readComments(archive);

  function read(part: string): string {
    let own: Numbered = {};
    let style: string | undefined;
    /** What the paragraph was like before somebody proposed to change it. */
    let formerDepth = 0;
    let run: "seen" | "hidden" | undefined;
    const additions: Additions = {
      open(name, attributes) {
        if (name === "pPrChange") formerDepth++;
        if (name === "p") [own, style] = [{}, undefined];
        if (name === "r") run = "seen";
        if (name === "vanish" && run === "seen" && !/^(0|false)$/.test(attributes["w:val"] ?? "")) {
          run = "hidden";
          return marks.hidden![0];
        }
        if (marks[name]) return marks[name][0];
        if (name === "commentReference") return comments.get(attributes["w:id"] ?? "") ?? "";
        if (name === "chart" && relations.has(attributes["r:id"])) {
          return `\n${chartText(archive, relations.get(attributes["r:id"])!)}\n`;
        }
        if (formerDepth === 0) noteNumber(name, attributes);
        return "";
      },
      close(name) {
        if (name === "pPrChange") formerDepth--;
        if (name === "r") {
          const end = run === "hidden" ? marks.hidden![1] : "";
          run = undefined;
          return end;
        }
        if (marks[name]) return marks[name][1];
        if (name !== "pPr" || formerDepth > 0) return "";
        const number = numberOf(own, style);
        return number && `${number} `;
      },
    };
    function noteNumber(name: string, { "w:val": value }: Attributes): void {
      if (name === "pStyle") style = value;
      if (name === "numId") own.list = value;
      if (name === "ilvl") own.depth = Number(value);
    }
    const legible: Archive = {
      ...archive,
      walk: (name, visitor) => archive.has(name) && walkXml(withEnclosedCharacters(archive.readText(name)), visitor),
    };
    const text = flowingText(legible, part, (element) => element === "t" || element === "delText", additions);
    return inWords(text);
  }

  const around = (kind: string, name: string) => {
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

function inWords(text: string): string {
  let words = text;
  for (const [begins, ends, name] of Object.values(marks)) {
    words = words.replaceAll(ends + begins, "").replaceAll(begins + ends, "");
    words = words.replaceAll(begins, `[${name}：`).replaceAll(ends, "]");
  }
  return words.trim();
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
    close: (name) => name === "comment" && comments.set(id, `${comments.get(id)}]`),
    text: (text, parent) => parent === "t" && comments.set(id, comments.get(id) + text),
  });
  return comments;
}
