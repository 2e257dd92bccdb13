/**
 * An address and a key as they were meant. Typed with a Chinese keyboard or pasted from a chat, they have wide letters,
 * letters that nobody sees, and marks around them.
 */
const plain = (text: string) =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .trim();

const HERE = /^(?:localhost|\[::1\]|127\.|10\.|192\.168\.|172\.(?:1[6-9]|2\d|3[01])\.)/i;
const HOST = /^[a-z\d-]+(?:\.[a-z\d-]+)*\.[a-z]{2,}(?::\d+)?(?:\/|$)/i;

export function tidyAddress(text: string): string {
  const address = plain(text)
    .replaceAll("。", ".")
    .replace(/^[<"'“‘「『《(【]+|[>"'”’」』》)】,;.、]+$/g, "");
  if (HERE.test(address)) return `http://${address}`;
  return HOST.test(address) ? `https://${address}` : address;
}

export const tidyKey = (text: string): string =>
  plain(text)
    .replace(/^["'“‘]+|["'”’]+$/g, "")
    .replace(/^bearer\s+/i, "");
