import { changeMarks, withChanges } from "./change-marks";
import { FORMULA_PICTURE, isFormulaProgram } from "./formula-picture";
import { fieldText } from "./office/equation-field";
import { raiseMarks, withRaisedText, type Raise } from "./raised-text";
import { codePageOfCharset, decodeRtfBytes } from "./rtf-encodings";

/** Groups that describe the document and hold none of its words. */
const ignoredGroups = new Set(
  `fonttbl colortbl stylesheet info pict object themedata colorschememapping latentstyles datastore generator
  listtable listoverridetable rsidtbl mmathPr wgrffmtfilter xmlnstbl`.split(/\s+/),
);
const characters = new Map([
  ...["par", "pard", "line", "sect", "page", "row", "trowd"].map((word) => [word, "\n"] as const),
  ...["tab", "cell"].map((word) => [word, "\t"] as const),
  ...Object.entries({ lquote: "‘", rquote: "’", ldblquote: "“", rdblquote: "”", emdash: "—", endash: "–" }),
]);

const symbols: Readonly<Record<string, string>> = { _: "-", "~": " ", "-": "" };
/** What holds for words until it is switched off. */
const changes: Readonly<Record<string, string>> = {
  strike: "struck",
  striked: "struck",
  deleted: "del",
  revised: "ins",
};
const raises: Readonly<Record<string, Raise | undefined>> = { super: "sup", sub: "sub", nosupersub: undefined };

interface Story {
  text: string;
  /** What a field is to do, which no reader sees. */
  isInstruction?: boolean;
}

/** What holds from a brace to its end. */
interface Group {
  /** Where its words go; nowhere in a group that is ignored. */
  story: Story | undefined;
  /** So many signs stand in for each character of Unicode. */
  fallbackLength: number;
  font?: number;
  raise?: Raise;
  changes?: Readonly<Record<string, boolean>>;
  /** Beside its font, a run may name another for characters of two bytes. */
  wideFont?: number;
  isWide?: boolean;
}

/**
 * The body, then its notes and text boxes. `source` has one character for each byte of the file; `marks` may set signs
 * of their own for words that break the text.
 */
export function rtfToPlainText(source: string, marks = characters): string {
  const token = /\\(?:'(?<byte>[\da-fA-F]{2})|(?<word>[a-zA-Z]+)(?<number>-?\d+)? ?|(?<symbol>[{}\\*_~-]))?|[^]/y;
  const fallbackUnit = /\\'[\da-fA-F]{2}|\\[{}\\]|[^{}]/y;
  const stories: Story[] = [{ text: "" }];
  const outerGroups: Group[] = [];
  let group: Group = { story: stories[0], fallbackLength: 1 };
  const codePageOfFont = new Map<number | undefined, number | undefined>();
  let documentCodePage = 1252;
  let defaultFont: number | undefined;
  /** A Chinese character is two escapes, so bytes wait until something else follows. */
  let bytes: number[] = [];

  function write(text = ""): void {
    if (group.story && bytes.length > 0) {
      const font = (group.isWide ? group.wideFont : undefined) ?? group.font ?? defaultFont;
      group.story.text += marked(decodeRtfBytes(Buffer.from(bytes), codePageOfFont.get(font), documentCodePage));
    }
    if (group.story && text) group.story.text += marked(text);
    bytes = [];
  }

  function marked(text: string): string {
    const made = new Set(Object.entries(changes).flatMap(([word, change]) => (group.changes?.[word] ? change : [])));
    const around = [group.raise && raiseMarks[group.raise], ...Array.from(made, (change) => changeMarks[change])];
    return around.reduce((words, marks) => (marks ? marks[0] + words + marks[1] : words), text);
  }

  function closeGroup(): void {
    write();
    const { story } = group;
    group = outerGroups.pop() ?? group;
    if (story?.isInstruction && story !== group.story) write(fieldText(story.text));
  }

  function follow(word: string, number: number | undefined): void {
    write(marks.get(word) ?? characters.get(word));
    if (word in raises) group.raise = raises[word];
    else if (word in changes) group.changes = { ...group.changes, [word]: number !== 0 };
    else if (ignoredGroups.has(word)) group.story = undefined;
    else if (word === "objclass" && isFormulaProgram(source.slice(token.lastIndex, token.lastIndex + 8))) {
      const around = outerGroups.findLast(({ story }) => story)?.story;
      if (around) around.text += FORMULA_PICTURE;
    } else if (word === "fldinst") group.story = { text: "", isInstruction: true };
    else if (word === "footnote" || word === "shptxt") stories.push((group.story = { text: "" }));
    else if (word === "uc") group.fallbackLength = number === undefined || number < 0 ? 1 : number;
    else if (word === "ansicpg") documentCodePage = number ?? documentCodePage;
    else if (word === "deff") defaultFont = number;
    else if (word === "fcharset") codePageOfFont.set(group.font, codePageOfCharset[number ?? 0]);
    else if (word === "cpg") codePageOfFont.set(group.font, number);
    else if (word === "plain") group = { story: group.story, fallbackLength: group.fallbackLength };
    else if (word === "loch" || word === "hich" || word === "dbch") group.isWide = word === "dbch";
    else if (word === "f") group.font = number;
    if ((word === "f" || word === "af") && group.isWide) group.wideFont = number;
  }

  for (let match = token.exec(source); match; match = token.exec(source)) {
    const [found] = match;
    const { byte, word, number, symbol } = match.groups!;
    if (found === "{") {
      write();
      outerGroups.push(group);
      group = { ...group };
    } else if (found === "}") closeGroup();
    else if (symbol && symbol in symbols) write(symbols[symbol]);
    else if (symbol === "*") {
      write();
      group.story = undefined;
    } else if (word === "u" && number) {
      write(String.fromCharCode(Number(number)));
      // What follows stands in for the character in readers that know no Unicode.
      fallbackUnit.lastIndex = token.lastIndex;
      for (let left = group.fallbackLength; left > 0 && fallbackUnit.test(source); left--) {
        token.lastIndex = fallbackUnit.lastIndex;
      }
    } else if (word) follow(word, number === undefined ? undefined : Number(number));
    else if (group.story && !"\\\r\n".includes(found))
      bytes.push(byte ? parseInt(byte, 16) : (symbol ?? found).charCodeAt(0));
  }
  write();
  return withChanges(withRaisedText(stories.map(({ text }) => text).join("\n\n")))
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]?\n[ \t]?/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
