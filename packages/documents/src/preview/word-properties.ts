/** One change to how Word's text looks, as it stands in the file. */
export interface Property {
  code: number;
  value: number;
  /** Of a table's row: where its cells begin and end. */
  edges?: readonly number[];
}

/** The bytes of a value, by the upper three bits of its code; 6 says its own length. */
const sizes = [1, 1, 2, 4, 2, 2, 0, 3];
const TABLE_ROW = 0xd608;

export function properties(bytes: Buffer): Property[] {
  const found: Property[] = [];
  let place = 0;
  while (place + 2 < bytes.length) {
    const code = bytes.readUInt16LE(place);
    place += 2;
    let size = sizes[code >> 13]!;
    if (code === TABLE_ROW) {
      size = bytes.readUInt16LE(place) + 1;
      const count = bytes[place + 2]!;
      const edges = Array.from({ length: count + 1 }, (_, index) => bytes.readInt16LE(place + 3 + index * 2));
      found.push({ code, value: count, edges });
    } else if (size === 0) size = bytes[place]! + 1;
    else if (place + size <= bytes.length) found.push({ code, value: bytes.readUIntLE(place, size) });
    place += size;
  }
  return found;
}
