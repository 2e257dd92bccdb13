import type { Fingerprint } from "@riziro/shared/page-visitor";
import { elementsUnder, visibleText } from "./elements";
import { markOf, stateOf } from "./fields";

const MOST_TEXT = 20_000;
const MOST_READ = 200_000;

/** FNV-1a over code points, in hexadecimal. */
function hashOf(text: string): string {
  let hash = 2166136261;
  for (const character of text) hash = Math.imul(hash ^ character.codePointAt(0)!, 16777619);
  return (hash >>> 0).toString(16);
}

const MOST_LINES = 6;
const LONGEST_LINE = 100;

/** Undefined in a document that is new itself. */
let earlier: Set<string> | undefined;
let appeared: string[] = [];

/** Tells whether the document looks as it did, and what has come since the first look, though it may be gone again. */
export function fingerprint(isFirst: boolean): Fingerprint {
  const text = visibleText();
  const lines = text
    .slice(0, MOST_READ)
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  if (isFirst) [earlier, appeared] = [new Set(lines), []];
  for (const line of lines) {
    if (!earlier || appeared.length >= MOST_LINES) break;
    if (!earlier.has(line)) appeared.push(line.slice(0, LONGEST_LINE));
    earlier.add(line);
  }
  const controls: string[] = [];
  for (const element of elementsUnder(document)) {
    const mark = markOf(element);
    if (element.matches("input, select, textarea, button, [role], dialog, details")) controls.push(stateOf(element));
    controls.push(mark);
  }
  return {
    url: location.href,
    title: document.title,
    textHash: hashOf(text.slice(0, MOST_TEXT)),
    textLength: text.length,
    controlsHash: hashOf(controls.join("\n")),
    appeared,
  };
}
