import type { Fingerprint } from "@riziro/shared/page-visitor";
import { elementsUnder, visibleText } from "./elements";
import { stateOf } from "./fields";

const MOST_TEXT = 20_000;

/** FNV-1a over code points, in hexadecimal. */
export function hashOf(text: string): string {
  let hash = 2166136261;
  for (const character of text) hash = Math.imul(hash ^ character.codePointAt(0)!, 16777619);
  return (hash >>> 0).toString(16);
}

/** Tells whether the document looks as it did. */
export function fingerprint(): Fingerprint {
  const text = visibleText();
  const controls: string[] = [];
  for (const element of elementsUnder(document)) {
    if (element.matches("input, select, textarea, button, [role], dialog, details")) controls.push(stateOf(element));
  }
  return {
    url: location.href,
    title: document.title,
    textHash: hashOf(text.slice(0, MOST_TEXT)),
    textLength: text.length,
    controlsHash: hashOf(controls.join("\n")),
  };
}
