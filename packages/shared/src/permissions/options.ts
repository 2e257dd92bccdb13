export interface RefusedOptions {
  /** Every letter that stands behind a single dash is looked at, for "-ab" may be "-a -b". */
  letters?: string;
  names: readonly string[];
}

/**
 * Also true for words that only look like one of the options, such as an operand behind "--": where options end is for
 * each program to say, and a mistake about it would let one through.
 */
export function hasOption(words: readonly string[], { letters = "", names }: RefusedOptions): boolean {
  return words.some((word) =>
    word.startsWith("--")
      ? names.some((name) => isShortFor(name, optionName(word)))
      : word.startsWith("-") && [...letters].some((letter) => word.includes(letter)),
  );
}

/** "--format" for "--format=%h". */
export function optionName(word: string): string {
  return word.split("=", 1)[0]!;
}

/** Programs accept the beginning of an option's name for the whole of it. */
export function isShortFor(name: string, given: string): boolean {
  return given.length > "--".length && name.startsWith(given);
}
