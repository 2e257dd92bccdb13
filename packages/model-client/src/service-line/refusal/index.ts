/** Reads once, and whole, what a service has answered instead of a reply. */
import type { HttpAnswer, HttpRequest } from "@riziro/desktop/network";
import { kindOfFailure, type FailureKind, type ServiceFailure } from "@riziro/shared/failures";
import { withoutKey } from "@riziro/shared/providers";
import { isPage } from "../foreign-text";
import { askedRest } from "./asked-rest";
import { readSaid } from "./said";

export { excerpt } from "./said";
export { hasGivenUp, isFailure } from "./is-failure";

/** Addresses are full of words that mean something else, and so are the names that requests get. */
const NO_WORDS = /https?:\/\/\S+|\(?request[ _]id:? ?[\w-]+\)?/gi;
const LONGEST_WORDS = 600;

export function readRefusal(
  { status, headers }: Pick<HttpAnswer, "status" | "headers">,
  text: string,
  /** Some services repeat the key that they refuse. */
  keys: readonly string[] = [],
  /** What it is when nothing tells. */
  otherwise: FailureKind = "bad-request",
): ServiceFailure {
  const said = readSaid(text);
  const restMs = Math.round(1000 * askedRest(headers, said.times));
  const known = status >= 400 ? status : said.status;
  // The title of a page is that of whoever stands between, and a page always comes with a status.
  const meantWords = isPage(text) ? "" : said.words.replace(NO_WORDS, " ");
  const meant = { status: known, words: meantWords, codes: said.codes, restMs };
  const words = keys.reduce(withoutKey, said.words).slice(0, LONGEST_WORDS);
  // Who says nothing at all has not looked at the request.
  return { kind: kindOfFailure(meant) ?? (words ? otherwise : "failing"), status: known, words, restMs };
}

export function keysIn({ url, headers = {} }: HttpRequest): string[] {
  const named = Object.entries(headers).filter(([name]) => /^(?:authorization|x-(?:goog-)?api-key)$/i.test(name));
  return [...named.map(([, key]) => key.replace(/^Bearer /i, "")), new URL(url).searchParams.get("key") ?? ""];
}
