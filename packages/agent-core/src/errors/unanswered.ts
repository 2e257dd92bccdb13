/**
 * A request that got no answer, on its way through a library: the sentence of the host's client, which knows best what went
 * wrong and with whom, and behind it the words by which the library knows whether another try is worth it.
 */
import type { HttpFailure } from "@riziro/desktop/network";

export function wordsForLibrary({ kind, message, cause }: HttpFailure): string {
  const { code = kind } = (cause ?? {}) as { code?: string };
  return `${message} (${kind === "stranger" ? "no service" : "network error"}: ${code})`;
}

const WORDS = /^(.+) \((?:network error|no service): [\w-]+\)$/s;

export const isUnanswered = (raw: string): boolean => WORDS.test(raw);

/** For the person: the sentence alone, with what to do. */
export function adviceOnUnanswered(raw: string): string | undefined {
  const sentence = WORDS.exec(raw)?.[1];
  return sentence && !sentence.includes("请") ? `${sentence}，请检查网络后重试` : sentence;
}
