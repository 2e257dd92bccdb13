import { pictureTypeOf } from "./attachments";

/**
 * The type of a picture that is there to its last byte. Providers refuse one that was cut off, and it would be in every
 * later request of its conversation.
 */
export function wholePictureTypeOf(bytes: Uint8Array): string | undefined {
  const type = pictureTypeOf(bytes);
  return type && ends[type]!(bytes) ? type : undefined;
}

const ends: Readonly<Record<string, (bytes: Uint8Array) => boolean>> = {
  "image/png": (bytes) => holds(bytes, [0x49, 0x45, 0x4e, 0x44], 8),
  "image/jpeg": endsAsJpeg,
  "image/gif": endsAsGif,
  "image/webp": (bytes) => bytes.length >= 8 + new DataView(bytes.buffer, bytes.byteOffset).getUint32(4, true),
};

function holds(bytes: Uint8Array, sign: readonly number[], from: number): boolean {
  for (let at = bytes.indexOf(sign[0]!, from); at !== -1; at = bytes.indexOf(sign[0]!, at + 1)) {
    if (sign.every((byte, index) => bytes[at + index] === byte)) return true;
  }
  return false;
}

/** The sign of a JPEG's end also stands in the small picture that cameras put before the large one. */
function endsAsJpeg(bytes: Uint8Array): boolean {
  for (let at = 2; at + 3 < bytes.length && bytes[at] === 0xff;) {
    const kind = bytes[at + 1]!;
    if (kind === 0xff) at += 1;
    else if (kind === 0xda) return holds(bytes, [0xff, 0xd9], at);
    else at += 2 + bytes[at + 2]! * 256 + bytes[at + 3]!;
  }
  return false;
}

function endsAsGif(bytes: Uint8Array): boolean {
  const tableAfter = (flags = 0) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  let at = 13 + tableAfter(bytes[10]);
  for (;;) {
    const kind = bytes[at];
    if (kind === 0x3b) return true;
    if (kind === 0x21) at += 2;
    else if (kind === 0x2c) at += 11 + tableAfter(bytes[at + 9]);
    else return false;
    while (bytes[at]) at += bytes[at]! + 1;
    at += 1;
  }
}
