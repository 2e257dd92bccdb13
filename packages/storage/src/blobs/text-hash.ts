import { createHash } from "node:crypto";

/** The name of a text: the same for the same text, and for no other. */
export function hashOfText(text: string): string {
  return `sha256:${createHash("sha256").update(text, "utf8").digest("hex")}`;
}

/** False for a text with half a character in it, which would come back from a file as another one. */
export function isLosslessText(text: string): boolean {
  return !/\p{Surrogate}/u.test(text);
}
