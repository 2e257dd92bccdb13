import type { Root } from "mdast";
import type { Processor } from "unified";
import { visitNodes } from "./visit-nodes";

type Code = number | null;
type State = (code: Code) => State | undefined;
interface Effects {
  enter(token: "data" | "lineEnding"): void;
  consume(code: Code): void;
  exit(token: "data" | "lineEnding"): void;
}
type Tokenize = (this: { previous: Code }, effects: Effects, ok: State, nok: State) => State;

const codeOf = (sign: string) => sign.charCodeAt(0);
const [SPACE, AMPERSAND, ASTERISK, BACKSLASH, UNDERSCORE, BAR] = [..." &*\\_|"].map(codeOf);
/** The parser's own numbers. */
const LINE_ENDINGS = [-5, -4, -3];
const BLANKS: readonly Code[] = [-2, -1, SPACE!];

const isSign = (code: Code, pattern: RegExp) => code !== null && code > 0 && pattern.test(String.fromCharCode(code));
const isPunctuation = (code: Code) => isSign(code, /[!-/:-@[-`{-~]/);
const isBlankOrEnd = (code: Code) => code === null || code < 0 || code === SPACE;

/** Whether so many stars between two signs belong to a sum, a power or a path: 长*宽*高, a**2, src/*.ts, and the like */
function isOwnStar(before: Code, length: number, next: Code): boolean {
  if (isSign(before, /[\\/]/) && (isBlankOrEnd(next) || isSign(next, /[./]/))) return true;
  if (length === 1) return isSign(before, /[\p{L}\p{N}_]/u) && isSign(next, /[\p{L}\p{N}_]/u);
  return isSign(before, /\w/) && isSign(next, /\d/);
}

/** __init__.py and 2*3*4 */
const readMark: Tokenize = function (effects, ok, nok) {
  const { previous } = this;
  return (mark) => {
    let length = 0;
    const readRun: State = (code) => {
      if (code === mark) {
        effects.consume(code);
        length++;
        return readRun;
      }
      effects.exit("data");
      return mark === UNDERSCORE || isOwnStar(previous, length, code) ? ok(code) : nok(code);
    };
    effects.enter("data");
    return readRun(mark);
  };
};

/** "\.js$", and a command that goes on in the next line. In a table, "\|" is no end of the cell. */
const readBackslash: Tokenize = (effects, ok, nok) => (backslash) => {
  effects.enter("data");
  effects.consume(backslash);
  const end: State = (code) => {
    effects.exit("data");
    return ok(code);
  };
  return (next) => {
    if (next === BAR) return nok(next);
    if (!isPunctuation(next)) return end(next);
    effects.consume(next);
    return end;
  };
};

/** "&amp;" */
const readAmpersand: Tokenize = (effects, ok) => (ampersand) => {
  effects.enter("data");
  effects.consume(ampersand);
  effects.exit("data");
  return ok;
};

/** The next line keeps its indentation. */
const readLineEnding: Tokenize = (effects, ok) => (ending) => {
  effects.enter("lineEnding");
  effects.consume(ending);
  effects.exit("lineEnding");
  const readBlank: State = (code) => {
    if (BLANKS.includes(code)) {
      effects.consume(code);
      return readBlank;
    }
    effects.exit("data");
    return ok(code);
  };
  return (code) => {
    if (!BLANKS.includes(code)) return ok(code);
    effects.enter("data");
    return readBlank(code);
  };
};

/**
 * People type names, sums, patterns and code without thinking of Markdown, and nothing escapes them. What the parser
 * would take away of these stays.
 */
export function typedMarks(this: Processor) {
  const settings = this.data() as { micromarkExtensions?: object[] };
  const text = {
    [UNDERSCORE!]: { tokenize: readMark },
    [ASTERISK!]: { tokenize: readMark },
    [BACKSLASH!]: { tokenize: readBackslash },
    [AMPERSAND!]: { tokenize: readAmpersand },
    ...Object.fromEntries(LINE_ENDINGS.map((code) => [code, { tokenize: readLineEnding }])),
  };
  (settings.micromarkExtensions ??= []).push({ text });
  // The text behind a node of the type `break` would be trimmed.
  return (tree: Root) =>
    visitNodes(tree, (node) =>
      node.type === "break" ? [{ type: "emphasis", data: { hName: "br" }, children: [] }] : undefined,
    );
}
