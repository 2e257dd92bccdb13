/*
 * Brings a package onto the disk under its final path, with a neighbouring ".part" file that holds
 * what has come so far. A try that broke off leaves that file, and the next one asks the server
 * only for the rest. Size and SHA-512 are compared before the rename, so a reader of the final
 * path never meets half a package from here.
 */
import { createWriteStream } from "node:fs";
import { mkdir, rm, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { pipeline } from "node:stream/promises";
import { followRedirects, type HttpClient } from "@riziro/desktop/network";
import { hashFile, renamePatiently } from "@riziro/storage/files";
import { leadsSafelyFrom } from "./sources";

interface WantedPackage {
  url: string;
  bytes: number;
  sha512: string;
}

interface Fetch {
  http: Pick<HttpClient, "send">;
  signal: AbortSignal;
  /** How much of it is on the disk. */
  onBytes(bytes: number): void;
}

/** Goes on where an earlier try broke off. The file has its name only once its content is what was signed. */
export async function fetchPackage(
  path: string,
  wanted: WantedPackage,
  { http, signal, onBytes }: Fetch,
): Promise<void> {
  if (await isComplete(path, wanted)) return onBytes(wanted.bytes);
  const partPath = partOf(path);
  await mkdir(dirname(path), { recursive: true });
  let start = await sizeOf(partPath);
  // A part that already has its full length needs no request and goes straight to the hash.
  if (start < wanted.bytes) {
    const headers: Record<string, string> = start > 0 ? { range: `bytes=${start}-` } : {};
    const answer = await followRedirects(http, { url: wanted.url, headers, signal }, leadsSafelyFrom(wanted.url));
    // With 300 of 1000 bytes on the disk, "bytes=300-" is asked, and a 206 that starts at "bytes
    // 300-" is appended. A server that ignores the range answers 200 with the whole, so counting
    // restarts at 0 and flag "w" empties the file.
    const goesOn = answer.status === 206 && String(answer.headers["content-range"]).startsWith(`bytes ${start}-`);
    if (answer.status !== 200 && !goesOn) throw new Error(`HTTP ${answer.status}`);
    if (!goesOn) start = 0;
    async function* counted() {
      for await (const piece of answer.body) {
        start += piece.length;
        // Thrown before the yield, so the piece that is too much never reaches the disk.
        if (start > wanted.bytes) throw new Error("更新包比签名的更大，已丢弃");
        yield piece;
        onBytes(start);
      }
    }
    await pipeline(counted(), createWriteStream(partPath, { flags: goesOn ? "a" : "w" }), { signal });
    if (start < wanted.bytes) throw new Error("连接中断，下次从这里继续");
  }
  if (!(await isComplete(partPath, wanted))) {
    // Without this the next try would find a full but wrong part and fail the same way again.
    await rm(partPath, { force: true });
    throw new Error("更新包的内容与签名不符，已丢弃");
  }
  renamePatiently(partPath, path);
}

/** What lies there from an earlier try. */
export const fetchedBytes = async (path: string): Promise<number> =>
  (await sizeOf(path)) || (await sizeOf(partOf(path)));

const partOf = (path: string) => `${path}.part`;
const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

/**
 * The size is compared first, which spares hashing a file that cannot match.
 */
const isComplete = async (path: string, { bytes, sha512 }: WantedPackage): Promise<boolean> =>
  (await sizeOf(path)) === bytes && (await hashFile(path, "sha512")) === sha512;
