/** For documents that hold many records, of which each change touches few. */

/** Joined as texts, all of them would be encoded again each time. */
export function joinBytes(parts: readonly Uint8Array[], separator: string): Buffer {
  const between = Buffer.from(separator);
  return Buffer.concat(parts.flatMap((part, place) => (place === 0 ? [part] : [between, part])));
}

const texts = new WeakMap<object, Buffer>();

/** For records that nobody changes: a change puts another one in their place. */
export function textOfRecord(record: object): Buffer {
  const text = texts.get(record) ?? Buffer.from(JSON.stringify(record));
  texts.set(record, text);
  return text;
}
