/** Whether an archive holds a file: the only copy of something may lie in one. */
import { crc32, gunzipSync } from "node:zlib";

const LONGEST_UNPACKED = 64 * 1024 ** 2;
/** Of an entry in a zip file's list: the checksum and the length of what was packed stand behind it. */
const ZIP_ENTRY = Buffer.from("PK\x01\x02", "latin1");

/** "zip" and "tar", also when that is packed with gzip. Any other content holds what stands in it as it is. */
export function openArchive(bytes: Buffer): (content: Buffer) => boolean {
  if (bytes.subarray(0, 4).equals(Buffer.from("PK\x03\x04", "latin1"))) {
    const packed = new Set<string>();
    for (let at = bytes.indexOf(ZIP_ENTRY); at !== -1 && at + 28 <= bytes.length; at = bytes.indexOf(ZIP_ENTRY, at + 1))
      packed.add(`${bytes.readUInt32LE(at + 16)}:${bytes.readUInt32LE(at + 24)}`);
    return (content) => packed.has(`${crc32(content)}:${content.length}`);
  }
  const plain = bytes[0] === 0x1f && bytes[1] === 0x8b ? unpacked(bytes) : bytes;
  return (content) => content.length > 0 && plain.includes(content);
}

function unpacked(bytes: Buffer): Buffer {
  try {
    return gunzipSync(bytes, { maxOutputLength: LONGEST_UNPACKED });
  } catch {
    return bytes;
  }
}
