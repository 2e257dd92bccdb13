/** Cuts a command line into words and operators as a shell does, and gives up wherever shells could do more. */

/** A character of a word, or a variable that stands in it. */
export type WordPart = { character: string; isQuoted: boolean } | { variable: string; isQuoted: boolean };

export type ShellToken = { word: WordPart[] } | { operator: string };

/** True when the line composes commands or redirects, wherever in the line the signs of it stand. */
export function hasShellComposition(line: string): boolean {
  return /[\r\n|>&`]|;\s*\S|\$[({]|<\(|(^|\s)-(exec|execdir|ok|okdir|delete)(?!\S)/.test(line);
}

/** The words of one command without their quotes; undefined when the line is anything else, or not understood. */
export function tokenizeShellWords(line: string): string[] | undefined {
  const words = readShellTokens(line)?.map((token) => ("word" in token ? literalText(token.word) : undefined));
  return words?.every((word) => word !== undefined) ? words : undefined;
}

/** Undefined when a variable stands in the word. */
export function literalText(word: readonly WordPart[]): string | undefined {
  return word.every((part) => "character" in part) ? word.map(({ character }) => character).join("") : undefined;
}

/** Blanks, a line that goes on, a comment. */
const gap = /(?:[ \t]|\\\n)+|#[^\n]*/y;
/** Joining output to another stream is one operator. A number belongs to a redirection only in front of a word. */
const operator = /[12]?>&[12](?![^\s;|&)])|[12]?>(?![>&|(])|<(?![<>&(])|&&|\|\||\|(?!&)|\((?!\()|[;)\n]/y;
const endOfWord = /[ \t\n;|&<>()]/;
const unquoted = /[\w./,:=@%+*?[\]^~!#{}-]/;
/** Behind a name, zsh reads "[" as arithmetic and ":" as a change of the value. */
const variable = /\$(?:\{([A-Za-z_]\w*)\}|([A-Za-z_]\w*|\?)(?![\w[]|:[A-Za-z&]))/y;

/** Undefined for broken quoting, substitutions, here-documents, background jobs, and characters that pass for others. */
export function readShellTokens(line: string): ShellToken[] | undefined {
  if ([...line].some(passesForAnother)) return undefined;
  const tokens: ShellToken[] = [];
  let at = 0;

  function take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at;
    const found = pattern.exec(line);
    if (found) at = pattern.lastIndex;
    return found;
  }

  function readWord(): WordPart[] | undefined {
    const word: WordPart[] = [];
    const addQuoted = (text: string) => [...text].forEach((character) => word.push({ character, isQuoted: true }));
    let isInDouble = false;
    while (at < line.length && (isInDouble || !endOfWord.test(line[at]!))) {
      const named = take(variable);
      if (named) {
        word.push({ variable: named[1] ?? named[2]!, isQuoted: isInDouble });
        continue;
      }
      const character = line[at++]!;
      if (character === '"') {
        isInDouble = !isInDouble;
        // Quotes make a word, and hide a tilde or a name, even with nothing between them.
        word.push({ character: "", isQuoted: true });
      } else if (character === "\\") {
        const next = line[at++];
        if (next === undefined || next === "\n") return undefined;
        addQuoted(isInDouble && !/[$`"\\]/.test(next) ? `\\${next}` : next);
      } else if (isInDouble) {
        // People search for the ends of lines; before these signs a dollar is only a dollar.
        if (character === "`" || (character === "$" && !/["|) /]|\\[|)]/y.test(line.slice(at, at + 2))))
          return undefined;
        addQuoted(character);
      } else if (character === "'") {
        const end = line.indexOf("'", at);
        if (end === -1) return undefined;
        word.push({ character: "", isQuoted: true });
        addQuoted(line.slice(at, end));
        at = end + 1;
      } else if (character > "~" || unquoted.test(character)) word.push({ character, isQuoted: false });
      else return undefined;
    }
    return isInDouble || word.length === 0 ? undefined : word;
  }

  while (at < line.length) {
    if (take(gap)) continue;
    const sign = take(operator);
    if (sign) {
      tokens.push({ operator: sign[0] });
      continue;
    }
    const word = readWord();
    // In "a(b)" and "3>x" the word and the sign are one thing.
    if (!word || line[at] === "(" || (/[<>]/.test(line[at] ?? "") && /^\d+$|\}$/.test(literalText(word) ?? ""))) {
      return undefined;
    }
    tokens.push({ word });
  }
  return tokens;
}

/** What nobody sees or what looks like a blank, and what becomes a quote or an operator in a system's own encoding. */
function passesForAnother(character: string): boolean {
  if (/[ -~\t\n]/.test(character)) return false;
  return /[\p{C}\p{Z}]/u.test(character) || /["'`\\$;|&<>]/.test(character.normalize("NFKC"));
}
