/*
 * Writes an 8-bit RGB PNG with zlib alone. The pixel rows are compressed into one IDAT chunk,
 * which stands between header and end chunks of the same framing.
 */
import { crc32, deflateSync } from "node:zlib";

/** A picture that fades from black at its top to the colour at its bottom. */
export function pngOf(colour: readonly [number, number, number], width = 320, height = 200): Buffer {
  // A row starts with filter byte 0, meaning raw pixels. Of 200 rows the first has 1/200 of the
  // colour.
  const rows = Array.from({ length: height }, (_, row) => {
    const pixel = Buffer.from(colour.map((part) => (part * (row + 1)) / height));
    return Buffer.concat([Buffer.of(0), Buffer.alloc(width * 3, pixel)]);
  });
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", Buffer.concat([number(width), number(height), Buffer.of(8, 2, 0, 0, 0)])),
    chunk("IDAT", deflateSync(Buffer.concat(rows))),
    chunk("IEND", Buffer.of()),
  ]);
}

const number = (value: number) => Buffer.from(value.toString(16).padStart(8, "0"), "hex");

function chunk(type: string, data: Buffer): Buffer {
  // The checksum covers type and data, not the length.
  const body = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([number(data.length), body, number(crc32(body))]);
}
