import type { Random } from "../testing/random";

/**
 * What the stored messages say. A text follows from the name that it begins with, so a reader knows every character
 * that must be there, and the model of truth needs the names only.
 */
const words = '一句话，带着😀、"引号"、\\ 和换行。\n';

/** What follows the name. Few are long, and the long ones are equal: stored once, they do not fill the disk. */
export function fillingOf(name: string): string {
  const number = Number(/\d+/.exec(name));
  if (number % 41 === 0) return words.repeat(3000);
  if (number % 9 === 0) return words.repeat(300);
  return words.repeat(number % 4);
}

export const fullTextOf = (name: string) => `${name} ${fillingOf(name)}`;

/** The name of a text that was found, or what is wrong with it. */
export function foundName(text: string): string {
  const [name = ""] = text.split(" ", 1);
  return text === fullTextOf(name) ? name : `damaged: ${text.slice(0, 40)} (${text.length})`;
}

export function freshName(prefix: string, random: Random, taken: object = {}): string {
  const name = `${prefix}${random.below(1_000_000)}`;
  return name in taken ? freshName(prefix, random, taken) : name;
}
