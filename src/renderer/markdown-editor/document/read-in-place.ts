/*
 * Parses the text of one block in a wrapping that imitates its surroundings, then takes the wanted
 * node out again. Cell text gets a small table around it, an item is lifted out of the list that
 * it is read as, and other text is read behind `above` if there is any. The result is undefined
 * when the text does not come out as one fitting node.
 */
import type { Node } from "@tiptap/pm/model";
import type { Letters } from "./letters";
import { readBlock, readBlocks } from "./read-document";
import type { WritingContext } from "./writing-context";

/** Reads the text of a block where it is going to stand. Undefined where that would be no block, or several. */
export function readInPlace(
  text: string,
  { type }: Node,
  { schema, definitions, isInCell, above }: WritingContext,
  letters?: Letters,
): Node | undefined {
  if (type.name === "paragraph" && !text.trim()) return schema.node("paragraph");
  if (isInCell) return readInCell(text, definitions, schema, letters);
  if (type.name.endsWith("Item")) {
    const list = readBlock(text, definitions, schema);
    return list?.childCount === 1 && list.firstChild!.type === type ? list.firstChild! : undefined;
  }
  if (above === undefined) return readBlock(text, definitions, schema, letters);
  // The first block is what `above` becomes and is skipped; a third one means that the text fell
  // apart.
  const [, read, ...others] = readBlocks(`${above}\n\n${text}`, definitions, schema);
  return others.length === 0 ? read : undefined;
}

const cellOpening = "| ";

function readInCell(
  text: string,
  definitions: string,
  schema: WritingContext["schema"],
  letters: Letters | undefined,
): Node | undefined {
  // "a" becomes "| a |" over "| - |", a table whose first cell holds the text.
  const table = readBlock(`${cellOpening}${text} |\n| - |`, definitions, schema, letters);
  if (letters) {
    // Places were counted in the wrapped text, two signs too far: 2 there is 0 here.
    const shifted = (place: number) => place - cellOpening.length;
    letters.spans = letters.spans.map(shifted);
    letters.groups = letters.groups.map((group) => ({
      ...group,
      start: shifted(group.start),
      end: shifted(group.end),
      innerStart: shifted(group.innerStart),
      innerEnd: shifted(group.innerEnd),
    }));
  }
  return table?.firstChild?.firstChild?.firstChild ?? undefined;
}
