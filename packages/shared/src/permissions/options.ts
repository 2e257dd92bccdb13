/**
 * Whether one of these options, "-o --output", stands among the words. Every letter behind a single dash is looked at, for
 * "-ab" may be "-a -b". Also true for words that only look like one, such as an operand behind "--": where options end is
 * for each program to say, and a mistake about it would let one through.
 */
export function having(options: string): (words: readonly string[]) => boolean {
  const names = options.split(" ").filter((option) => option.startsWith("--"));
  const letters = [...options.matchAll(/(?<!\S)-([^\s-])/g)].map(([, letter]) => letter!);
  return (words) =>
    words.some((word) =>
      word.startsWith("--")
        ? names.some((name) => isShortFor(name, optionName(word)))
        : word.startsWith("-") && letters.some((letter) => word.includes(letter)),
    );
}

/** "--format" for "--format=%h". */
export function optionName(word: string): string {
  return word.split("=", 1)[0]!;
}

/** Programs accept the beginning of an option's name for the whole of it. */
function isShortFor(name: string, given: string): boolean {
  return given.length > "--".length && name.startsWith(given);
}
