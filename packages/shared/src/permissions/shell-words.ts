/** Cuts a command line into words and operators as a shell does, and gives up wherever shells could do more. */

/** A character of a word, or a variable that stands in it. */
export type WordPart = { character: string; isQuoted: boolean } | { variable: string; isQuoted: boolean };

/** A document is text that stands in the line and is handed to a command, always as it stands. */
export type ShellToken = { word: WordPart[] } | { operator: string } | { document: string };

/** Undefined when a variable stands in the word. */
export function literalText(word: readonly WordPart[]): string | undefined {
  return word.every((part) => "character" in part) ? word.map(({ character }) => character).join("") : undefined;
}

/** Blanks, a line that goes on, a comment. */
const gap = /(?:[ \t]|\\\n)+|#[^\n]*/y;
/** Joining output to another stream is one operator. A number belongs to a redirection only in front of a word. */
const operator =
  /[12]?>&[12](?![^\s;|&)])|(?:[12]|&)?>>?(?![>&|(!])|<(?![<>&(])|&&|\|\||\|(?!&)|\((?!\()|&(?!>)|[;)\n]/y;
const documentStart = /<<[ \t]*(?:(['"])(\w+)\1|(\w+))(?=[\s;|&)>]|$)/y;
/** How agents write a message of several lines. */
const quotedDocument = /\$\([ \t]*cat <<[ \t]*'(\w+)'\n((?:.*\n)*?)\1\n[ \t]*\)/y;

/** Old shells look for the end of such a message by its brackets and quotes, and must find it at the same place. */
function endsWhereItSeems(text: string): boolean {
  if (/\\|\$[({['"]/.test(text)) return false;
  const quotes = text.match(/["'`]/g) ?? [];
  let depth = 0;
  const isBalanced = (text.match(/[()]/g) ?? []).every((sign) => (depth += sign === "(" ? 1 : -1) >= 0) && depth === 0;
  return isBalanced && quotes.length % 2 === 0 && new Set(quotes).size < 2;
}
const endOfWord = /[ \t\n;|&<>()]/;
const unquoted = /[\w./,:=@%+*?[\]^~!#{}-]/;
/** Behind a name, zsh reads "[" as arithmetic and ":" as a change of the value; letters of any script are part of it. */
const variable = /\$(?:\{([A-Za-z_]\w*)\}|([A-Za-z_]\w*|\?)(?![\w[\p{L}\p{N}]|:[A-Za-z&]))/uy;

/** Undefined for broken quoting, substitutions, and characters that pass for others. */
export function readShellTokens(line: string): ShellToken[] | undefined {
  const tokens: ShellToken[] = [];
  /** The documents that begin behind the end of this line. */
  const announced: { token: { document: string }; end: string; isQuoted: boolean }[] = [];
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
      const text = isInDouble ? take(quotedDocument)?.[2] : undefined;
      if (text !== undefined) {
        if (!endsWhereItSeems(text) || [...text].some(passesForQuote)) return undefined;
        addQuoted(text.replace(/\n+$/, ""));
        continue;
      }
      const character = String.fromCodePoint(line.codePointAt(at)!);
      at += character.length;
      if (isInDouble ? passesForQuote(character) : passesForAnother(character)) return undefined;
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
        const quoted = line.slice(at, end);
        if (end === -1 || [...quoted].some(passesForQuote)) return undefined;
        word.push({ character: "", isQuoted: true });
        addQuoted(quoted);
        at = end + 1;
      } else if (character > "~" || unquoted.test(character)) word.push({ character, isQuoted: false });
      else return undefined;
    }
    return isInDouble || word.length === 0 ? undefined : word;
  }

  /** Behind the line in which they are announced, up to the word that ends each. */
  function readDocuments(): boolean {
    return announced.splice(0).every(({ token, end, isQuoted }) => {
      const rest = line.slice(at);
      // Only "\n" ends a line for a shell; with the flag "m", other signs would too.
      const length = new RegExp(`(?<=^|\\n)${end}(?=\\n|$)`).exec(rest)?.index;
      if (length === undefined) return false;
      token.document = rest.slice(0, length);
      at += length + end.length;
      return isQuoted || !/[$`\\]/.test(token.document);
    });
  }

  while (at < line.length) {
    if (take(gap)) continue;
    const start = take(documentStart);
    if (start) {
      const token = { document: "" };
      tokens.push(token);
      announced.push({ token, end: start[2] ?? start[3]!, isQuoted: start[2] !== undefined });
      continue;
    }
    const sign = take(operator);
    if (sign) {
      tokens.push({ operator: sign[0] });
      if (sign[0] === "\n" && !readDocuments()) return undefined;
      continue;
    }
    const word = readWord();
    // In "a(b)" and "3>x" the word and the sign are one thing.
    if (!word || line[at] === "(" || (/[<>]/.test(line[at] ?? "") && /^\d+$|\}$/.test(literalText(word) ?? ""))) {
      return undefined;
    }
    tokens.push({ word });
  }
  return announced.length > 0 ? undefined : tokens;
}

/** Within quotes only what could end them counts. */
const passesForQuote = (character: string): boolean =>
  !/[ -~\t\n]/.test(character) && (/\p{C}/u.test(character) || /["'`\\$]/.test(character.normalize("NFKC")));

/** What nobody sees or what looks like a blank, and what becomes a quote or an operator in a system's own encoding. */
function passesForAnother(character: string): boolean {
  if (/[ -~\t\n]/.test(character)) return false;
  return /[\p{C}\p{Z}]/u.test(character) || /["'`\\$;|&<>]/.test(character.normalize("NFKC"));
}
