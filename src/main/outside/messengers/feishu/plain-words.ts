/**
 * What a bot says in words is read there as it stands. The platform obeys tags and links in a text, so a command could
 * show as another one, or call everybody in a group. In a post, words are only words.
 */
import { splitText } from "../speaking";
import { fitsCard } from "./cards/markdown";

export const MOST_CHARACTERS = 20_000;
const obeyed = /[<*~`]|\]\(/;

/** Each line is a paragraph, and none may be empty. */
const postOf = (text: string) => ({
  zh_cn: { content: text.split("\n").map((line) => [{ tag: "text", text: line || " " }]) },
});

export const messageOf = (text: string): [type: "text" | "post", content: object] =>
  obeyed.test(text) ? ["post", postOf(text)] : ["text", { text }];

/** A post takes less than a text. */
export function splitWords(text: string, most = MOST_CHARACTERS): string[] {
  const pieces = splitText(text, most);
  const areTaken = pieces.every((piece) => !obeyed.test(piece) || fitsCard(postOf(piece)));
  return areTaken ? pieces : splitWords(text, Math.floor(most / 2));
}
