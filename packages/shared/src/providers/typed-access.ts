/**
 * An address and a key as they were meant. Typed with a Chinese keyboard or pasted from a chat, they have wide letters,
 * letters that nobody sees, and marks around them.
 */
const plain = (text: string) =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .trim();

/** A service of this machine or of the house has no certificate. */
const BY_NUMBER = /^(?:localhost|\[::1\]|\d+(?:\.\d+){3})(?::\d+)?(?:\/|$)/i;
const BY_NAME = /^[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}(?::\d+)?(?:\/|$)/i;

export function tidyAddress(text: string): string {
  const address = plain(text)
    .replaceAll("。", ".")
    .replace(/^[<"'“‘「『《(【]+|[>"'”’」』》)】,;.、]+$/g, "");
  if (BY_NUMBER.test(address)) return `http://${address}`;
  return BY_NAME.test(address) ? `https://${address}` : address;
}

export const tidyKey = (text: string): string =>
  plain(text)
    .replace(/^["'“‘]+|["'”’]+$/g, "")
    .replace(/^bearer\s+/i, "");
