/**
 * A sealed file: magic, salt, initialisation vector, the content encrypted with AES-256-GCM, and its tag of 16 bytes.
 * What is longer than the cipher can seal at once goes on behind the tag, in pieces with a tag each; the vector counts
 * them. These values bind every file that was ever sealed.
 */
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from "node:crypto";
import { createWriteStream } from "node:fs";
import { open, rm, type FileHandle } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";

const MAGIC = Buffer.from("RZRSEAL1", "ascii");
const SALT_BYTES = 16;
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
const HEADER_BYTES = MAGIC.length + SALT_BYTES + VECTOR_BYTES;
const CIPHER = "aes-256-gcm";
/** 64 GiB, less two blocks: as much as one vector is good for. */
const PIECE_BYTES = 2 ** 36 - 32;
/** 128 MiB and about half a second for each guess. */
const COST = { N: 2 ** 17, r: 8, p: 1, maxmem: 192 * 1024 * 1024 };

const deriveKey = promisify<string, Buffer, number, typeof COST, Buffer>(scrypt);
/** The same letters are the same phrase, however a keyboard composes them. */
const keyFor = (passphrase: string, salt: Buffer) => deriveKey(passphrase.normalize("NFKC"), salt, 32, COST);

/** The content cannot be had. */
class SealError extends Error {
  override name = "SealError";
  constructor(message = "口令不正确，或者备份文件已损坏") {
    super(message);
  }
}

function vectorOf(piece: number, first: Buffer): Buffer {
  const vector = Buffer.from(first);
  vector.writeUInt32BE((first.readUInt32BE(VECTOR_BYTES - 4) + piece) % 2 ** 32, VECTOR_BYTES - 4);
  return vector;
}

export async function createSeal(passphrase: string, pieceBytes = PIECE_BYTES) {
  const salt = randomBytes(SALT_BYTES);
  const vector = randomBytes(VECTOR_BYTES);
  const key = await keyFor(passphrase, salt);
  let piece = 0;
  let room = pieceBytes;
  let cipher = createCipheriv(CIPHER, key, vector);
  const end = (): Buffer => Buffer.concat([cipher.final(), cipher.getAuthTag()]);
  return {
    header: Buffer.concat([MAGIC, salt, vector]),
    update(bytes: Buffer): Buffer {
      const sealed: Buffer[] = [];
      while (bytes.length > room) {
        sealed.push(cipher.update(bytes.subarray(0, room)), end());
        bytes = bytes.subarray(room);
        cipher = createCipheriv(CIPHER, key, vectorOf(++piece, vector));
        room = pieceBytes;
      }
      room -= bytes.length;
      const last = cipher.update(bytes);
      return sealed.length > 0 ? Buffer.concat([...sealed, last]) : last;
    },
    end,
  };
}

export async function isSealed(path: string): Promise<boolean> {
  const file = await open(path, "r");
  try {
    return (await readExactly(file, 0, MAGIC.length))?.equals(MAGIC) === true;
  } finally {
    await file.close();
  }
}

/** Writes the content to a new file. Whatever fails, none is left. */
export async function unsealFile(
  path: string,
  output: string,
  passphrase: string,
  { signal, pieceBytes = PIECE_BYTES }: { signal?: AbortSignal; pieceBytes?: number } = {},
): Promise<void> {
  const file = await open(path, "r");
  try {
    const { size } = await file.stat();
    const header = size < HEADER_BYTES + TAG_BYTES ? undefined : await readExactly(file, 0, HEADER_BYTES);
    if (!header) throw new SealError("备份文件不完整");
    if (!header.subarray(0, MAGIC.length).equals(MAGIC)) throw new SealError("不是加密的备份文件");
    const key = await keyFor(passphrase, header.subarray(MAGIC.length, -VECTOR_BYTES));
    const target = createWriteStream(output, { flags: "wx", mode: 0o600 });
    try {
      await pipeline(unsealed(file, size, { key, vector: header.subarray(-VECTOR_BYTES), pieceBytes }), target, {
        signal,
      });
    } catch (error) {
      target.destroy();
      await rm(output, { force: true });
      // Only the disk has error codes that a person can do something about.
      const isOfDisk = error instanceof Error && "syscall" in error;
      throw isOfDisk || signal?.aborted ? error : new SealError();
    }
  } finally {
    await file.close().catch(() => {});
  }
}

/** The content, before it is known whether it is genuine: that shows at the end of each piece. */
async function* unsealed(
  file: FileHandle,
  size: number,
  { key, vector, pieceBytes }: { key: Buffer; vector: Buffer; pieceBytes: number },
): AsyncGenerator<Buffer> {
  let start = HEADER_BYTES;
  for (let piece = 0; piece === 0 || start < size; piece++) {
    const end = Math.min(start + pieceBytes, size - TAG_BYTES);
    const tag = end < start ? undefined : await readExactly(file, end, TAG_BYTES);
    if (!tag) throw new SealError();
    const decipher = createDecipheriv(CIPHER, key, vectorOf(piece, vector)).setAuthTag(tag);
    if (end > start) {
      const sealed = file.createReadStream({ start, end: end - 1, autoClose: false });
      for await (const bytes of sealed) yield decipher.update(bytes as Buffer);
    }
    yield decipher.final();
    start = end + TAG_BYTES;
  }
}

/** Undefined when the file ends before. */
export async function readExactly(file: FileHandle, position: number, length: number): Promise<Buffer | undefined> {
  const bytes = Buffer.alloc(length);
  for (let read = 0; read < length;) {
    const { bytesRead } = await file.read(bytes, read, length - read, position + read);
    if (bytesRead === 0) return undefined;
    read += bytesRead;
  }
  return bytes;
}
