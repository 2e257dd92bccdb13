/**
 * Puts pictures of the same width under each other. Their rows are never taken apart into dots: only the first row of
 * each one has to forget that nothing stood above it.
 */
import { promisify } from "node:util";
import { crc32, createDeflate, inflate } from "node:zlib";

const SIGNATURE = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
const unpack = promisify(inflate);
const channelsOf: Readonly<Record<number, number>> = { 0: 1, 2: 3, 4: 2, 6: 4 };

interface Segment {
  width: number;
  height: number;
  /** Depth of a colour, colour type and the rest of what must be the same. */
  format: Buffer;
  data: Buffer;
}

export async function stitchPngSegments(pictures: readonly Uint8Array[]): Promise<Uint8Array> {
  const segments = pictures.map(read);
  const [first] = segments;
  if (!first) throw new Error("没有捕获到截图分段");
  if (first.width === 0) throw new Error("截图分段宽度无效");
  const { width, format } = first;
  for (const segment of segments) {
    if (segment.width !== width) {
      throw new Error(`截图分段宽度不一致：期望 ${width}px，实际 ${segment.width}px`);
    }
    if (!segment.format.equals(format)) throw new Error("截图分段格式不一致");
  }
  if (pictures.length === 1) return pictures[0]!;

  const bytesPerDot = channelsOf[format[1]!]!;
  const packer = createDeflate({ level: 3 });
  const packed: Buffer[] = [];
  packer.on("data", (part: Buffer) => packed.push(chunk("IDAT", part)));
  const done = new Promise<void>((resolve, reject) => packer.once("end", resolve).once("error", reject));
  for (const { data } of segments) {
    const rows = await unpack(data);
    freeFirstRow(rows.subarray(0, 1 + width * bytesPerDot), bytesPerDot);
    await new Promise((resolve) => packer.write(rows, resolve));
  }
  packer.end();
  await done;

  const size = Buffer.alloc(8);
  size.writeUInt32BE(width, 0);
  size.writeUInt32BE(
    segments.reduce((sum, { height }) => sum + height, 0),
    4,
  );
  return Buffer.concat([SIGNATURE, chunk("IHDR", Buffer.concat([size, format])), ...packed, chunk("IEND")]);
}

/** A row says in its first byte how it was foretold from the dots at its left and above; above it was nothing. */
function freeFirstRow(row: Buffer, bytesPerDot: number): void {
  const [none, left, above, average, nearest] = [0, 1, 2, 3, 4];
  if (row[0] === above) row[0] = none;
  if (row[0] === nearest) row[0] = left;
  if (row[0] !== average) return;
  row[0] = none;
  for (let at = 1 + bytesPerDot; at < row.length; at++) row[at] = row[at]! + (row[at - bytesPerDot]! >> 1);
}

function read(picture: Uint8Array): Segment {
  const bytes = Buffer.from(picture.buffer, picture.byteOffset, picture.byteLength);
  const data: Buffer[] = [];
  let header: Buffer = Buffer.alloc(13);
  for (let at = SIGNATURE.length; at + 8 <= bytes.length;) {
    const length = bytes.readUInt32BE(at);
    const type = bytes.toString("latin1", at + 4, at + 8);
    const content = bytes.subarray(at + 8, at + 8 + length);
    if (type === "IHDR") header = content;
    if (type === "IDAT") data.push(content);
    at += length + 12;
  }
  return {
    width: header.readUInt32BE(0),
    height: header.readUInt32BE(4),
    format: header.subarray(8),
    data: Buffer.concat(data),
  };
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const whole = Buffer.alloc(data.length + 12);
  whole.writeUInt32BE(data.length, 0);
  whole.write(type, 4, "latin1");
  data.copy(whole, 8);
  whole.writeUInt32BE(crc32(whole.subarray(4, -4)), whole.length - 4);
  return whole;
}
