/** For documents that hold many records, of which each change touches few. */

/** Joined into one text, all of them would be encoded and copied again each time. */
export function separated(texts: readonly Uint8Array[], separator: string): Uint8Array[] {
  const between = Buffer.from(separator);
  return texts.flatMap((text, place) => (place === 0 ? [text] : [between, text]));
}

const encoder = new TextEncoder();

/** For what is kept: a small buffer is a piece of one of 8 KB, and keeps all of that alive. */
export const encodedAlone = (text: string): Uint8Array => encoder.encode(text);

const texts = new WeakMap<object, Uint8Array>();

/** For records that nobody changes: a change puts another one in their place. */
export function textOfRecord(record: object): Uint8Array {
  const text = texts.get(record) ?? encodedAlone(JSON.stringify(record));
  texts.set(record, text);
  return text;
}
