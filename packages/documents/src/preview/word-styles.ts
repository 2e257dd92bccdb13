/*
 * Reads the style table of a Word file into a lookup by style index. Each entry is split into its
 * own paragraph and text properties and the index of its base. The lookup joins these with the
 * base's on first request and keeps the result. Base properties come first, so whoever takes the
 * last one of a code gets the style's own.
 */
import { properties, type Property } from "./word-properties";

/** What a named style says of its paragraphs and of the text in them, with all that it builds on. */
interface WordStyle {
  paragraph: readonly Property[];
  text: readonly Property[];
}

const PARAGRAPH_STYLE = 1;
const NONE = 0xfff;

export function readStyles(table: Buffer): (index: number) => WordStyle {
  const own: (WordStyle & { base: number })[] = [];
  const headLength = table.length > 4 ? table.readUInt16LE(0) : 0;
  const count = headLength ? table.readUInt16LE(2) : 0;
  const baseLength = headLength ? table.readUInt16LE(4) : 0;
  let place = 2 + headLength;
  for (let index = 0; index < count && place + 2 <= table.length; index++) {
    const length = table.readUInt16LE(place);
    const style = table.subarray(place + 2, place + 2 + length);
    place += 2 + length;
    // An empty entry still takes its slot, as styles refer to each other by index.
    if (length === 0) own.push({ base: NONE, paragraph: [], text: [] });
    else own.push(readStyle(style, baseLength));
  }

  const whole = new Map<number, WordStyle>();
  function styleOf(index: number, depth = 0): WordStyle {
    const known = whole.get(index);
    const style = own[index];
    // The depth limit ends chains of bases that lead back to themselves.
    if (known || !style || depth > 12) return known ?? { paragraph: [], text: [] };
    const base = style.base === NONE ? { paragraph: [], text: [] } : styleOf(style.base, depth + 1);
    const built = { paragraph: [...base.paragraph, ...style.paragraph], text: [...base.text, ...style.text] };
    whole.set(index, built);
    return built;
  }
  return styleOf;
}

function readStyle(style: Buffer, baseLength: number): WordStyle & { base: number } {
  const kind = style.readUInt16LE(2) & 15;
  // The lower four bits are the kind, the upper twelve the base: 0x0021 is kind 1 on base 2.
  const base = style.readUInt16LE(2) >> 4;
  // The style's name, ended by a zero, stands before what it says.
  let place = baseLength + 2 + style.readUInt16LE(baseLength) * 2 + 2;
  const next = () => {
    if (place + 2 > style.length) return Buffer.alloc(0);
    const length = style.readUInt16LE(place);
    const part = style.subarray(place + 2, place + 2 + length);
    // Parts of odd length are padded: 5 bytes move the place by 8.
    place += 2 + length + (length % 2);
    return part;
  };
  // Order matters, as each call takes the next part; other kinds begin with their text part.
  const paragraph = kind === PARAGRAPH_STYLE ? properties(next().subarray(2)) : [];
  return { base, paragraph, text: properties(next()) };
}
