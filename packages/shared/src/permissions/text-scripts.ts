/** sed and awk run programs of their own, which can write files and start commands. These are the ones that do not. */
import type { Argument } from "./shell-expansion";

/** A file's name in the place of a script or an option's value would be a program that nobody has seen. */
const fixedText = (word: Argument | undefined) => (word && !word.isPattern ? word.text : undefined);

/** The files that the call reads; undefined when it may do more. */
export function filesOfSed(words: readonly Argument[]): Argument[] | undefined {
  const scripts: (string | undefined)[] = [];
  const operands: Argument[] = [];
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (/^-[nErsuz]*e$|^--expression$/.test(word.text)) {
      // Where options end at the first operand, that operand is the script.
      if (operands.length > 0) return undefined;
      scripts.push(fixedText(words[++index]));
    } else if (!word.text.startsWith("-")) operands.push(word);
    else if (!/^-[nErsuz]*$|^--(quiet|silent|regexp-extended)$/.test(word.text)) return undefined;
  }
  if (scripts.length === 0) scripts.push(fixedText(operands.shift()));
  return scripts.every((script) => script !== undefined && isPrintingSedScript(script)) ? operands : undefined;
}

/** A "^" and a "]" right behind it always belong to it. Were there two readings, a long script would take for ever. */
const openingBracket = String.raw`\[(?:\^|(?!\^))(?:\]|(?!\]))`;
/** Versions of sed differ about a delimiter between square brackets, so none may stand there. */
const expressionUpTo = (end: string) =>
  String.raw`(?:\\.|${openingBracket}(?:\[:\w+:\]|\\[a-z.]|[^\][\\\n${end}])*\]|[^\\[\n${end}])*[${end}]`;
const address = String.raw`(?:\d+(?:~\d+)?|\$|/${expressionUpTo("/")}I?)`;
const substitutions = [..."/|#@,!"].map(
  (end) => String.raw`s[${end}]${expressionUpTo(end)}(?:\\.|[^\\\n${end}])*[${end}][gpiI\d]*`,
);
const sedCommand = new RegExp(
  String.raw`[\s;]*(?:${address}(?: *, *(?:${address}|\+\d+))?)? *!? *` +
    String.raw`(?:\{|(?:[pdqQl=nNPDgGhHx}]|${substitutions.join("|")}) *(?=[;\n}]|$))[\s;]*`,
  "y",
);

function isPrintingSedScript(script: string): boolean {
  // Long runs of blanks would only make the expression slow.
  if (/[\s;]{40}/.test(script)) return false;
  sedCommand.lastIndex = 0;
  while (sedCommand.lastIndex < script.length) if (!sedCommand.test(script)) return false;
  return true;
}

/** The files that the call reads; undefined when it may do more. */
export function filesOfAwk(words: readonly Argument[]): Argument[] | undefined {
  let index = 0;
  for (; words[index]?.text.startsWith("-"); index++) {
    const option = words[index]!.text;
    if (!/^-[Fv]/.test(option) || (option.length === 2 && fixedText(words[++index]) === undefined)) return undefined;
  }
  const program = fixedText(words[index]);
  const files = words.slice(index + 1);
  // To gawk, "/inet/…" is a connection.
  if (files.some(({ text }) => /^-.|^\/inet/.test(text))) return undefined;
  return program !== undefined && isPrintingAwkProgram(program) ? files : undefined;
}

function isPrintingAwkProgram(program: string): boolean {
  // With these awk starts commands, loads code, or reads files that the line does not name.
  if (/system|getline|extension|ARGV|SYMTAB|@|\\\n/.test(program)) return false;
  return [...program.matchAll(/print/g)].every(({ index }) => !redirects(program.slice(index)));
}

/** Only a print statement can redirect; elsewhere ">" compares. `rest` begins with one, and runs to the program's end. */
function redirects(rest: string): boolean {
  const statement = /^(?:"(?:\\.|[^"\\\n])*"|[^"/#;}])*/.exec(rest)![0];
  // Behind a slash or a hash, only a whole parser could tell where texts and the statement end.
  const isWhole = !/["/#]/.test(rest[statement.length] ?? "");
  const code = statement.replace(/"(?:\\.|[^"\\\n])*"/g, '""') + (isWhole ? "" : rest.slice(statement.length));
  return /[>|]/.test(code.replace(/(?<![>|])(>=|\|\|)/g, ""));
}
