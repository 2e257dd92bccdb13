import type { Processor } from "unified";

/**
 * In what people have typed, marks stand for themselves where they belong to a name or a sum: __init__.py, 2*3*4. The
 * parser would take them away and change the look of the word.
 */
export function typedMarks(this: Processor): void {
  const construct = { tokenize: readMark };
  const settings = this.data() as { micromarkExtensions?: object[] };
  (settings.micromarkExtensions ??= []).push({ text: { [UNDERSCORE]: construct, [ASTERISK]: construct } });
}

const UNDERSCORE = "_".charCodeAt(0);
const ASTERISK = "*".charCodeAt(0);

type Code = number | null;
type State = (code: Code) => State | undefined;
interface Effects {
  enter(token: "data"): void;
  consume(code: Code): void;
  exit(token: "data"): void;
}

const isOfWord = (code: Code) => code !== null && code > 0 && /\w/.test(String.fromCharCode(code));

function readMark(this: { previous: Code }, effects: Effects, ok: State, nok: State): State {
  const { previous } = this;
  return (mark) => {
    effects.enter("data");
    effects.consume(mark);
    return (next) => {
      effects.exit("data");
      return mark === UNDERSCORE || (isOfWord(previous) && isOfWord(next)) ? ok(next) : nok(next);
    };
  };
}
