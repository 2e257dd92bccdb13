/**
 * A sealed file: magic, salt, initialisation vector, the content encrypted with AES-256-GCM, and its tag of 16 bytes.
 * These values bind every file that was ever sealed.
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

export async function createSeal(passphrase: string) {
  const salt = randomBytes(SALT_BYTES);
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv(CIPHER, await keyFor(passphrase, salt), vector);
  return {
    header: Buffer.concat([MAGIC, salt, vector]),
    update: (bytes: Buffer): Buffer => cipher.update(bytes),
    end: (): Buffer => Buffer.concat([cipher.final(), cipher.getAuthTag()]),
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
  { signal }: { signal?: AbortSignal } = {},
): Promise<void> {
  const file = await open(path, "r");
  try {
    const end = (await file.stat()).size - TAG_BYTES;
    if (end < HEADER_BYTES) throw new SealError("备份文件不完整");
    const header = await readExactly(file, 0, HEADER_BYTES);
    const tag = await readExactly(file, end, TAG_BYTES);
    if (!header || !tag) throw new SealError("备份文件不完整");
    if (!header.subarray(0, MAGIC.length).equals(MAGIC)) throw new SealError("不是加密的备份文件");
    const salt = header.subarray(MAGIC.length, -VECTOR_BYTES);
    const decipher = createDecipheriv(CIPHER, await keyFor(passphrase, salt), header.subarray(-VECTOR_BYTES));
    decipher.setAuthTag(tag);
    const target = createWriteStream(output, { flags: "wx", mode: 0o600 });
    try {
      if (end === HEADER_BYTES) {
        decipher.final();
        await new Promise<void>((resolve, reject) => target.once("error", reject).end(resolve));
      } else {
        const sealed = file.createReadStream({ start: HEADER_BYTES, end: end - 1, autoClose: false });
        await pipeline(sealed, decipher, target, { signal });
      }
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
