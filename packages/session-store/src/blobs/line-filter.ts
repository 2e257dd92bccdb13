import { BLOB_REFS_KEY } from "@riziro/shared/agent-messages";
import { searchPattern } from "@riziro/shared/conversations";

/** Finds the lines in which a text can stand, by their bytes: it is many times as fast as parsing each. */
export function linesThatMayHold(query: string): RegExp {
  // A reference can hide any text.
  return new RegExp(`${Array.from(query, formsOf).join("")}|${BLOB_REFS_KEY}`, "i");
}

function formsOf(character: string): string {
  if (/[a-z\d]/i.test(character)) return character;
  // An upper case letter outside of ASCII has other bytes than the lower case one, so there any will do.
  if (character.toLowerCase() !== character.toUpperCase()) return ".{1,12}";
  const bytes = Buffer.from(JSON.stringify(character).slice(1, -1)).toString("latin1");
  // Other programs write what is not ASCII as escapes.
  const escaped = character.replace(/[^]/g, (unit) => `\\\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
  return `(?:${searchPattern(bytes).source}|${escaped})`;
}
