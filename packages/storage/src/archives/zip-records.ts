/** The records of the published ZIP format, with its extensions for large archives. */
export const MOST_IN_32_BITS = 0xffffffff;
const MOST_ENTRIES = 0xffff;
const LARGE = 45;
const FOLLOWED_BY_SIZES = 8;
const NAME_IS_UTF8 = 2048;
/** By Unix. */
const MADE_BY = (3 << 8) | LARGE;
/**
 * Multiplied, since `<<` yields signed 32 bits: 33188 * 65536 is above 2 ** 31 and would turn
 * negative, which `writeUIntLE` refuses.
 */
const REGULAR_FILE = 0o100644 * 2 ** 16;

export interface EntryRecord {
  /**
   * Encoded as UTF-8, which the flags declare for each entry. Its length goes into two bytes, so
   * more than 65535 bytes throw.
   */
  name: Buffer;
  isDeflated: boolean;
  modifiedAt: Date;
  /** Its sizes stand behind its data. */
  isStreamed: boolean;
  isLarge: boolean;
  checksum: number;
  packedBytes: number;
  bytes: number;
  /**
   * Where the local header begins. The directory needs it counted from the start of the archive,
   * so a place within a batch must be shifted first.
   */
  offset: number;
}

/** Little-endian numbers, one after the other. */
function record(...fields: [bytes: 2 | 4 | 8, value: number][]): Buffer {
  // Every byte is written, and small ones share their memory with others.
  const all = Buffer.allocUnsafe(fields.reduce((sum, [bytes]) => sum + bytes, 0));
  let at = 0;
  for (const [bytes, value] of fields) {
    // `writeUIntLE` writes six bytes at most.
    if (bytes === 8) all.writeBigUInt64LE(BigInt(value), at);
    else all.writeUIntLE(value, at, bytes);
    at += bytes;
  }
  return all;
}

/**
 * A field filled with ones sends the reader to the 64-bit value elsewhere.
 */
const inField = (value: number, most = MOST_IN_32_BITS) => Math.min(value, most);
/**
 * Identifier 1, the length of what follows, then eight bytes for each value: two values make 4 +
 * 16 = 20 bytes.
 */
const extraField = (values: number[]) =>
  values.length === 0
    ? Buffer.alloc(0)
    : record([2, 1], [2, 8 * values.length], ...values.map((value): [8, number] => [8, value]));

/** In the person's own time, as the format means it; it knows no year before 1980. */
function dosTime(date: Date): [time: number, day: number] {
  // Negated so that an invalid date, whose year is NaN, also becomes 1 January 1980.
  if (!(date.getFullYear() >= 1980)) return [0, (1 << 5) | 1];
  // Seconds are kept in steps of two: 13:45:31 becomes 26624 + 1440 + 15 = 28079 and reads as
  // 13:45:30.
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1);
  return [time, (Math.min(date.getFullYear() - 1980, 127) << 9) | ((date.getMonth() + 1) << 5) | date.getDate()];
}

function common(entry: EntryRecord, version: number): [2 | 4, number][] {
  const [time, day] = dosTime(entry.modifiedAt);
  return [
    [2, version],
    [2, NAME_IS_UTF8 | (entry.isStreamed ? FOLLOWED_BY_SIZES : 0)],
    [2, entry.isDeflated ? 8 : 0],
    [2, time],
    [2, day],
  ];
}

/** Without the name and what else follows it. */
export const LOCAL_HEADER_BYTES = 30;

export function localHeader(entry: EntryRecord): Buffer {
  const { isStreamed, isLarge, name } = entry;
  // Here the original size precedes the packed one, the reverse of the fixed fields. A streamed
  // entry has neither yet, so its sizes and checksum are zero.
  const extra = extraField(isLarge && !isStreamed ? [entry.bytes, entry.packedBytes] : []);
  const sizeOf = (bytes: number) => (isStreamed ? 0 : isLarge ? MOST_IN_32_BITS : bytes);
  const fixed = record(
    [4, 0x04034b50],
    ...common(entry, isLarge ? LARGE : 20),
    [4, isStreamed ? 0 : entry.checksum],
    [4, sizeOf(entry.packedBytes)],
    [4, sizeOf(entry.bytes)],
    [2, name.length],
    [2, extra.length],
  );
  return Buffer.concat([fixed, name, extra]);
}

/** What stands behind the data of a streamed entry. */
export function dataDescriptor({ checksum, packedBytes, bytes, isLarge }: EntryRecord): Buffer {
  const width = isLarge || packedBytes >= MOST_IN_32_BITS ? 8 : 4;
  return record([4, 0x08074b50], [4, checksum], [width, packedBytes], [width, bytes]);
}

export function directoryHeader(entry: EntryRecord): Buffer {
  const { name, bytes, packedBytes, offset } = entry;
  const hasLargeSizes = Math.max(bytes, packedBytes) >= MOST_IN_32_BITS;
  // Holds just the values whose fixed field is all ones, in this order, because a reader tells
  // them apart by those fields alone. A large offset by itself gives 12 bytes.
  const extra = extraField([
    ...(hasLargeSizes ? [bytes, packedBytes] : []),
    ...(offset >= MOST_IN_32_BITS ? [offset] : []),
  ]);
  const fixed = record(
    [4, 0x02014b50],
    [2, MADE_BY],
    ...common(entry, extra.length > 0 || entry.isLarge ? LARGE : 20),
    [4, entry.checksum],
    [4, hasLargeSizes ? MOST_IN_32_BITS : packedBytes],
    [4, hasLargeSizes ? MOST_IN_32_BITS : bytes],
    [2, name.length],
    [2, extra.length],
    [2, 0],
    [2, 0],
    [2, 0],
    [4, REGULAR_FILE],
    [4, inField(offset)],
  );
  return Buffer.concat([fixed, name, extra]);
}

export function endRecords(entries: number, directoryBytes: number, directoryOffset: number): Buffer {
  // Exactly 65535 entries already count as large, since that number in the short field is the mark
  // itself.
  const isLarge = entries >= MOST_ENTRIES || Math.max(directoryBytes, directoryOffset) >= MOST_IN_32_BITS;
  // The 44 leaves out the record's first 12 of 56 bytes. The locator after it expects the record
  // right behind the directory, so nothing may be written between them.
  const large = () => [
    record(
      [4, 0x06064b50],
      [8, 44],
      [2, MADE_BY],
      [2, LARGE],
      [4, 0],
      [4, 0],
      [8, entries],
      [8, entries],
      [8, directoryBytes],
      [8, directoryOffset],
    ),
    record([4, 0x07064b50], [4, 0], [8, directoryOffset + directoryBytes], [4, 1]),
  ];
  return Buffer.concat([
    ...(isLarge ? large() : []),
    record(
      [4, 0x06054b50],
      [2, 0],
      [2, 0],
      [2, inField(entries, MOST_ENTRIES)],
      [2, inField(entries, MOST_ENTRIES)],
      [4, inField(directoryBytes)],
      [4, inField(directoryOffset)],
      [2, 0],
    ),
  ]);
}
