/** What programs that only read look at, and the words in which the table of programs tells it. */
import { having, optionName } from "../options";
import { namesPlace, passesOverServerKeys } from "../passed-over";
import type { Argument } from "../shell-expansion";
import type { ObeyedFiles } from "./obeyed-files";

/**
 * How far a program looks from a path: at "names" alone, into the "file", into every file of the "tree" below it, or
 * into the "linked tree", where it also follows the links that it meets.
 */
export type Reach = "names" | "file" | "tree" | "linked tree";

/** "parts" can be left out or changed, or "all" of it is. */
export type Rewriting = "parts" | "all";

export interface PathUse {
  path: string;
  isPattern: boolean;
  reach: Reach;
  /** At these signs the names that are found fall apart into several, or into others. */
  splitsNames?: RegExp | undefined;
  /** The program reads what lies below, but not the keys of a project's servers. */
  passesOverServerKeys?: boolean;
}

export interface Look {
  /** Relative to the folder that the shell is in by then. */
  paths: PathUse[];
  /** The shell goes there, unless this step is skipped or fails. */
  enters?: string;
  /** Git runs there, and the paths are relative to it. It runs what the repository's configuration names. */
  gitFolder?: string;
  /** The repository's server is called, with the person's login. */
  callsServer?: true;
  /** The project's files that have a say in what the program does. */
  obeys?: readonly ObeyedFiles[];
  /** What it shows no longer reads as it stands in the files, so nobody would know a key in it. */
  rewrites?: Rewriting;
  /** What is asked for can be anything that the agent knows. */
  sends?: true;
}

export type Reader = (words: readonly Argument[]) => Look | undefined;

export const textsOf = (words: readonly Argument[]) => words.map(({ text }) => text);

/** Whatever could be the value of an option that stands in the same word: too many do no harm. */
export function valuesIn(word: string): string[] {
  if (!word.startsWith("-")) return [];
  const letters = /^-[a-z\d]{0,12}/i.exec(word)![0].length;
  return (
    word.startsWith("--")
      ? [word.slice(optionName(word).length + 1)]
      : Array.from({ length: letters - 1 }, (_, index) => word.slice(index + 2))
  ).filter(Boolean);
}

/** Every word counts as a path, and so do the values of options. */
export function pathsIn(words: readonly Argument[], reach: Reach): PathUse[] {
  return words.flatMap(({ text, isPattern }): PathUse[] => {
    if (!text.startsWith("-")) return [{ path: text, isPattern, reach }];
    // Behind "--", the word itself is a path.
    return [text, ...valuesIn(text)].map((path) => ({ path, isPattern: false, reach }));
  });
}

export const here = (reach: Reach): PathUse => ({ path: ".", isPattern: false, reach });
export const passingOver = (use: PathUse): PathUse => ({ ...use, passesOverServerKeys: true });

export const noFiles: Reader = () => ({ paths: [] });
export const looksAt =
  (reach: Reach, refused = ""): Reader =>
  (words) =>
    having(refused)(textsOf(words)) ? undefined : { paths: pathsIn(words, reach) };

/** The words, joined by blanks, are of this form. */
export const onlyAs =
  (form: RegExp, reads = noFiles): Reader =>
  (words) =>
    form.test(textsOf(words).join(" ")) && !words.some(({ isPattern }) => isPattern) ? reads(words) : undefined;
/** Each of the words is of this form. */
export const onlyWith =
  (form: RegExp): Reader =>
  (words) =>
    words.every(({ text, isPattern }) => form.test(text) && !isPattern) ? { paths: [] } : undefined;
export const alone: Reader = (words) => (words.length === 0 ? { paths: [] } : undefined);
export const toldItsVersion = onlyAs(/^(--?version|-[vV])$/);

/** Given the words, `filesOf` tells which files such a call reads, unless it does more. */
export const filesFoundBy =
  (filesOf: (words: readonly Argument[]) => Argument[] | undefined): Reader =>
  (words) => {
    const files = filesOf(words);
    return files && { paths: pathsIn(files, "file") };
  };

/** A second operand is a file to write. */
export const oneFile =
  (options: RegExp): Reader =>
  (words) => {
    const rest = textsOf(words).join("\0").replace(options, "");
    const isOne = !rest.includes("\0") && !rest.startsWith("-") && !words.some(({ isPattern }) => isPattern);
    return isOne ? { paths: pathsIn(words, "file") } : undefined;
  };

/** A search without a path goes through the working folder. */
export function searches(
  program: string,
  refused: string,
  /** Or "always". */
  descends: string,
  follows: string,
): Reader {
  return (words) => {
    const texts = textsOf(words);
    if (having(refused)(texts)) return undefined;
    if (descends !== "always" && !having(descends)(texts)) return { paths: pathsIn(words, "file") };
    const reach = having(follows)(texts) ? "linked tree" : "tree";
    // The values of these are names, and never opened.
    const named = pathsIn(
      words.filter(({ text }) => !/^--(include|exclude|exclude-dir)=/.test(text)),
      reach,
    );
    if (passesOverServerKeys(program, texts)) return { paths: [here(reach), ...named].map(passingOver) };
    return { paths: [namesPlace(texts) ? passingOver(here(reach)) : here(reach), ...named] };
  };
}
