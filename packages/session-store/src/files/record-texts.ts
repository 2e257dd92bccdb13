/** For documents that hold many records, of which each change touches few. */

/** Joined into one text, all of them would be encoded and copied again each time. */
export function separated(texts: readonly Uint8Array[], separator: string): Uint8Array[] {
  const between = Buffer.from(separator);
  return texts.flatMap((text, place) => (place === 0 ? [text] : [between, text]));
}

const texts = new WeakMap<object, Buffer>();

/** For records that nobody changes: a change puts another one in their place. */
export function textOfRecord(record: object): Buffer {
  const text = texts.get(record) ?? Buffer.from(JSON.stringify(record));
  texts.set(record, text);
  return text;
}
