/** The binary frames of Feishu's line (protocol buffers): the few fields that matter, and the rest as it came. */
export interface Frame {
  /**
   * Field 4 decides it: 0, or no such field at all, means control, and other values mean data.
   */
  isControl: boolean;
  /**
   * Each header is itself a small message with the key in field 1 and the text in field 2. When a
   * key occurs twice, the later one wins.
   */
  headers: Readonly<Record<string, string>>;
  payload: Uint8Array;
  /** The same frame with another payload. */
  withPayload(text: string): Uint8Array;
}

const SERVICE = 3;
const METHOD = 4;
const HEADER = 5;
const PAYLOAD = 8;
const VARINT = 0;
const BYTES = 2;

/**
 * One decoded field. A value is a bigint for a varint and a view of the bytes for anything with a
 * length.
 */
interface Field {
  number: number;
  value: bigint | Uint8Array;
  /** As it stands in the frame. */
  raw: Uint8Array;
}

/** Throws when it is none. */
export function readFrame(bytes: Uint8Array): Frame {
  const fields = fieldsIn(bytes);
  const isOf = (number: number) => (field: Field) => field.number === number;
  const headers = fields.filter(isOf(HEADER)).map(({ value }) => {
    // A missing key or text reads as an empty string, so half a header does not make the whole
    // frame fail.
    const [key = "", text = ""] = [1, 2].map((number) => decoded(fieldsIn(bytesOf(value)).find(isOf(number))?.value));
    return [key, text] as const;
  });
  // When a field that should stand once is repeated, protocol buffers let the last one count.
  const payload = fields.findLast(isOf(PAYLOAD))?.value;
  const rest = fields.filter(({ number }) => number !== PAYLOAD).map(({ raw }) => raw);
  return {
    isControl: Number(fields.find(isOf(METHOD))?.value ?? 0) === 0,
    headers: Object.fromEntries(headers),
    payload: payload === undefined ? new Uint8Array() : bytesOf(payload),
    // The other fields go back byte for byte in their old order, also those that nothing here
    // understands. Only the payload is written anew, at the end, which is allowed because the
    // order of different fields carries no meaning.
    withPayload: (text) => Buffer.concat([...rest, written(PAYLOAD, text)]),
  };
}

export function pingFrame(serviceId: number): Uint8Array {
  const header = Buffer.concat([written(1, "type"), written(2, "ping")]);
  // The protocol demands the two numbers before the service, also when they are 0.
  return Buffer.concat([
    written(1, 0),
    written(2, 0),
    written(SERVICE, serviceId),
    written(METHOD, 0),
    written(HEADER, header),
  ]);
}

function fieldsIn(bytes: Uint8Array): Field[] {
  const fields: Field[] = [];
  let at = 0;
  function varint(): bigint {
    let value = 0n;
    // A varint has at most ten bytes of seven bits each. One that is longer, or that breaks off at
    // the end of the bytes, falls through to the error.
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = bytes[at++];
      if (byte === undefined) break;
      // The lowest seven bits come first: the bytes 172 and 2 give 44 + (2 << 7) = 300.
      value |= BigInt(byte & 127) << shift;
      if (byte < 128) return value;
    }
    throw new Error("不是飞书的数据帧");
  }
  while (at < bytes.length) {
    const start = at;
    const tag = Number(varint());
    let value: bigint | Uint8Array;
    if ((tag & 7) === VARINT) value = varint();
    else {
      const length = Number(varint());
      // Fields of a fixed width are refused too, though their first bytes have by then been read
      // as a length.
      if ((tag & 7) !== BYTES || at + length > bytes.length) throw new Error("不是飞书的数据帧");
      // This is a view and no copy, so it changes when the buffer behind it does.
      value = bytes.subarray(at, (at += length));
    }
    fields.push({ number: tag >> 3, value, raw: bytes.subarray(start, at) });
  }
  return fields;
}

export function written(number: number, value: number | string | Uint8Array): Uint8Array {
  // The tag holds the field's number above three bits for its kind: field 5 with bytes is (5 << 3)
  // | 2 = 42.
  if (typeof value === "number") return Buffer.from([...varintOf((number << 3) | VARINT), ...varintOf(value)]);
  const content = typeof value === "string" ? Buffer.from(value) : value;
  return Buffer.concat([Buffer.from([...varintOf((number << 3) | BYTES), ...varintOf(content.length)]), content]);
}

/**
 * The counterpart of `varint`: 300 becomes 300 % 128 = 44 with the high bit set, which is 172, and
 * then 2. Division also serves numbers that are too large for the 32 bits of a shift.
 */
const varintOf = (value: number): number[] =>
  value < 128 ? [value] : [(value % 128) | 128, ...varintOf(Math.floor(value / 128))];

const bytesOf = (value: bigint | Uint8Array) => (typeof value === "bigint" ? new Uint8Array() : value);
const decoded = (value: bigint | Uint8Array | undefined) =>
  value === undefined ? "" : new TextDecoder().decode(bytesOf(value));
