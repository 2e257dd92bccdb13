/** Reads command lines as a shell does, and tells which of them leave no doubt about what the shell will make of them. */

type Quoting = "none" | "escaped" | "single" | "double" | "escaped in double";

interface ShellCharacter {
  character: string;
  quoting: Quoting;
}

/** True when the line composes commands or redirects, wherever in the line the signs of it stand. */
export function hasShellComposition(line: string): boolean {
  return /[\r\n|>&`]|;\s*\S|\$[({]|<\(|(^|\s)-(exec|execdir|ok|okdir|delete)(?!\S)/.test(line);
}

/** The words of the line without their quotes; undefined when the quoting is broken. */
export function tokenizeShellWords(line: string): string[] | undefined {
  return splitIntoWords(line)?.map(textOf);
}

export interface PlainWord {
  text: string;
  /** The shell puts names of files in its place, and a file may be called like an option. */
  mayBecomeOption: boolean;
}

/**
 * The words as the program will get them. Undefined as soon as a shell could see anything else in the line than these
 * words: expansions, comments, signs that it acts upon, characters that pass for others.
 */
export function readPlainWords(line: string): PlainWord[] | undefined {
  const words = splitIntoWords(line);
  return words?.every(isPlainWord) ? words.map(toPlainWord) : undefined;
}

function splitIntoWords(line: string): ShellCharacter[][] | undefined {
  const words: ShellCharacter[][] = [];
  let word: ShellCharacter[] | undefined;
  let quote: "single" | "double" | undefined;
  let isEscaped = false;

  for (const character of line) {
    if (!quote && !isEscaped && (character === " " || character === "\t")) {
      word = undefined;
      continue;
    }
    if (!word) words.push((word = []));
    if (isEscaped) {
      word.push({ character, quoting: quote ? "escaped in double" : "escaped" });
      isEscaped = false;
    } else if (character === "\\" && quote !== "single") isEscaped = true;
    else if (character === "'" && quote !== "double") quote = quote ? undefined : "single";
    else if (character === '"' && quote !== "single") quote = quote ? undefined : "double";
    else word.push({ character, quoting: quote ?? "none" });
  }
  return quote || isEscaped ? undefined : words;
}

const textOf = (word: ShellCharacter[]) => word.map(({ character }) => character).join("");

/** Which ASCII characters mean themselves. Patterns of file names are among them, see `mayBecomeOption`. */
const meansItself: Record<Quoting, RegExp> = {
  none: /[\w./,:=@%+*?[\]^~-]/,
  escaped: /[ -~]/,
  single: /[ -~]/,
  double: /[ -~]/,
  // Before any other character the shell keeps the backslash.
  "escaped in double": /[$`"\\]/,
};

function isPlainWord(word: ShellCharacter[]): boolean {
  const [first, second] = word;
  if (first?.quoting === "none") {
    if (first.character === "=") return false; // the path of a program, in zsh
    if (first.character === "~" && second && second.character !== "/") return false; // somebody else's home
  }
  return !startsWithOtherDash(textOf(word)) && word.every(isPlainCharacter);
}

function isPlainCharacter({ character, quoting }: ShellCharacter, index: number, word: ShellCharacter[]): boolean {
  if (character > "~") return !passesForAscii(character);
  // A dollar at the end of a quoted part is one; people search for the ends of lines.
  if (quoting === "double" && character === "$") return word[index + 1]?.quoting !== "double";
  return meansItself[quoting].test(character);
}

/** What nobody sees or what looks like a blank, and what becomes a quote or an operator in a system's own encoding. */
function passesForAscii(character: string): boolean {
  return /[\p{C}\p{Z}]/u.test(character) || /["'`\\$;|&<>]/.test(character.normalize("NFKC"));
}

function startsWithOtherDash(text: string): boolean {
  return /^(?!-)[\p{Pd}\u2212]/u.test(text);
}

function toPlainWord(word: ShellCharacter[]): PlainWord {
  const patternStart = word.findIndex(isPatternSign);
  // The names that match begin like the pattern: with what is no option, or with the whole name of one.
  const beginning = textOf(word.slice(0, Math.max(0, patternStart)));
  return { text: textOf(word), mayBecomeOption: patternStart !== -1 && !/^([^-]|--[^=]+=)/.test(beginning) };
}

/** A tilde at the beginning is the home folder; behind it, zsh takes "a~b" for a pattern. */
function isPatternSign({ character, quoting }: ShellCharacter, index: number): boolean {
  return quoting === "none" && (index === 0 ? /[*?[^]/ : /[*?[^~]/).test(character);
}
