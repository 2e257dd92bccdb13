/** Takes the one program out of an official archive. Nothing else of it reaches the disk. */
import { promisify } from "node:util";
import { entries } from "tar";
import { fromBuffer, type Entry, type Options, type ZipFile } from "yauzl";
import { MOST_ARCHIVE_BYTES, type ClientArchive } from "./releases";

const UNSAFE = "归档包含不安全路径、链接或超大文件";
const MOST_UNPACKED_BYTES = 128 * 1024 * 1024;

export function checkArchiveEntry(path: string, type: string, size: number): void {
  const isOutside = /^\/|\\|^[a-z]:/i.test(path) || path.split("/").some((step) => step === "." || step === "..");
  const isPlain = ["File", "Directory", "0", "5"].includes(type);
  if (isOutside || !isPlain || !Number.isInteger(size) || size < 0 || size > MOST_ARCHIVE_BYTES)
    throw new Error(UNSAFE);
}

type WantedFile = Pick<ClientArchive, "root" | "binary" | "name">;

export async function extractBinary(archive: Uint8Array, { root, binary, name }: WantedFile): Promise<Buffer> {
  const wanted = `${root}/${binary}`;
  let unpacked = 0;
  const found: Buffer[] = [];
  /** True for the program itself. */
  function take(path: string, type: string, size: number): boolean {
    checkArchiveEntry(path, type, size);
    unpacked += size;
    if (unpacked > MOST_UNPACKED_BYTES) throw new Error("归档解压过大");
    return path === wanted;
  }
  await (name.endsWith(".zip") ? readZip : readTar)(Buffer.from(archive), take, found);
  if (found.length > 1) throw new Error("重复二进制");
  if (!found[0]?.length) throw new Error("官方归档缺少预期二进制");
  return found[0];
}

type Take = (path: string, type: string, size: number) => boolean;

async function readTar(archive: Buffer, take: Take, found: Buffer[]): Promise<void> {
  try {
    for await (const entry of entries(archive, { strict: true })) {
      if (take(entry.path, entry.type, entry.size)) found.push(Buffer.from(await entry.bytes()));
    }
  } catch (cause) {
    throw new Error(UNSAFE, { cause });
  }
}

async function readZip(archive: Buffer, take: Take, found: Buffer[]): Promise<void> {
  const zip = await promisify<Buffer, Options, ZipFile>(fromBuffer)(archive, { lazyEntries: true });
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  async function read(entry: Entry): Promise<void> {
    const isLink = ((entry.externalFileAttributes >>> 16) & 0xf000) === 0xa000;
    const type = isLink ? "SymbolicLink" : entry.fileName.endsWith("/") ? "Directory" : "File";
    if (take(entry.fileName, type, entry.uncompressedSize)) {
      const stream = await promisify(zip.openReadStream.bind(zip))(entry);
      const pieces: Uint8Array[] = [];
      for await (const piece of stream as AsyncIterable<Uint8Array>) pieces.push(piece);
      found.push(Buffer.concat(pieces));
    }
    zip.readEntry();
  }
  zip.on("entry", (entry: Entry) => void read(entry).catch(reject));
  zip.on("end", resolve);
  zip.on("error", reject);
  zip.readEntry();
  await promise.finally(() => zip.close());
}
