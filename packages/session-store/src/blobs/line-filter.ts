import { BLOB_REFS_KEY } from "@riziro/shared/agent-messages";
import { searchPattern } from "@riziro/shared/conversations";

/** Finds the lines in which a text can stand, by their bytes: it is many times as fast as parsing each. */
export function linesThatMayHold(query: string): (line: Buffer) => boolean {
  // An upper case letter outside of ASCII has other bytes than the lower case one, so there any will do.
  const characters = Array.from(JSON.stringify(query).slice(1, -1), (character) => {
    const hasOtherCase = character > "\x7f" && character.toLowerCase() !== character.toUpperCase();
    return hasOtherCase ? "[^]{1,3}" : searchPattern(Buffer.from(character).toString("latin1")).source;
  });
  const pattern = new RegExp(characters.join(""), "i");
  return (line) => {
    const bytes = line.toString("latin1");
    // Escapes and references can hide any text.
    return pattern.test(bytes) || bytes.includes("\\u") || bytes.includes(BLOB_REFS_KEY);
  };
}
