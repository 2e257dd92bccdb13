/** What a shell makes of a word before a program gets it: braces, variables, the home folder, patterns. */
import type { WordPart } from "./shell-words";

export interface Argument {
  /** A leading "~" may be the home folder. */
  text: string;
  /** The shell puts the names of the files that match in its place. */
  isPattern: boolean;
  /** The word holds a variable whose value the line does not tell. */
  isUnknown: boolean;
}

/** Values never hold a blank, so that it does not matter whether they stand in quotes. */
type Variables = ReadonlyMap<string, Argument>;

const MAX_ALTERNATIVES = 64;

/** Undefined when shells differ about the word, or could make an option of it that it does not show. */
export function expandWord(word: readonly WordPart[], variables: Variables): Argument[] | undefined {
  const expanded = expandBraces(word)?.map((alternative) => toArgument(alternative, variables));
  return expanded?.every((argument) => argument !== undefined) ? expanded : undefined;
}

const isBare = (part: WordPart | undefined, signs: string) =>
  part !== undefined && "character" in part && !part.isQuoted && signs.includes(part.character);

/** Only "{a,b}" without nesting, and the "{}" that stands for itself. */
function expandBraces(word: readonly WordPart[]): WordPart[][] | undefined {
  if (word.length === 2 && isBare(word[0], "{") && isBare(word[1], "}")) return [[...word]];
  const open = word.findIndex((part) => isBare(part, "{}"));
  if (open === -1) return [[...word]];
  const close = word.findIndex((part, index) => index > open && isBare(part, "{}"));
  if (!isBare(word[open], "{") || !isBare(word[close], "}")) return undefined;
  // Braces come first, so "$a{b,c}" names other variables than it seems to.
  if ("variable" in (word[open - 1] ?? {})) return undefined;

  const choices: WordPart[][] = [[]];
  for (const part of word.slice(open + 1, close)) {
    if ("variable" in part) return undefined;
    if (isBare(part, ",")) choices.push([]);
    else choices.at(-1)!.push(part);
  }
  const endings = expandBraces(word.slice(close + 1));
  if (!endings || choices.length < 2 || choices.length * endings.length > MAX_ALTERNATIVES) return undefined;
  const words = choices.flatMap((choice) => endings.map((ending) => [...word.slice(0, open), ...choice, ...ending]));
  return words.some((alternative) => alternative.length === 0) ? undefined : words;
}

function toArgument(word: readonly WordPart[], variables: Variables): Argument | undefined {
  // The path of a program, in zsh; somebody else's home, or a folder that the shell remembers.
  if (isBare(word[0], "=") && word.some((part) => !isBare(part, "="))) return undefined;
  if (isBare(word[0], "~") && word.length > 1 && !isBare(word[1], "/")) return undefined;

  const argument: Argument = { text: "", isPattern: false, isUnknown: false };
  for (const part of word) {
    if ("character" in part) {
      argument.text += part.character;
      argument.isPattern ||= isBare(part, "*?[");
    } else if (part.variable === "HOME" && argument.text === "") argument.text = "~";
    else {
      const value = variables.get(part.variable);
      // Behind other text, "~" would no longer tell of the home folder.
      argument.isUnknown ||= !value || (value.text.startsWith("~") && argument.text !== "");
      argument.text += value?.text ?? "$";
      argument.isPattern ||= value?.isPattern === true;
    }
  }
  const { text } = argument;
  if (text === "[") argument.isPattern = false;
  // "$HOME" with more of a name behind it.
  if (/^~[^/]/.test(text) && word.some((part) => "variable" in part)) argument.isUnknown = true;
  if (argument.isPattern && text.startsWith("-") && !/^--[\w-]+=/.test(text)) return undefined;
  return /^(?!-)[\p{Pd}\u2212]+[a-z]/iu.test(text) ? undefined : argument;
}
