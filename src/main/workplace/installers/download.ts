/*
 * Fetches one installer into a folder and returns its path only after its SHA-256 has matched the
 * entry. The entry is checked before anything is created or asked for; then its addresses are
 * tried in order. Content streams through a generator that reports progress into a part file of
 * its own, which is hashed and renamed on a match, or removed before the next address. An abort
 * ends the attempts at once, while any other failure reaches the caller only when no address is
 * left.
 */
import { randomUUID } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { followRedirects, type HttpAnswer, type HttpClient } from "@riziro/desktop/network";
import { hashFile, renamePatiently } from "@riziro/storage/files";
import type { InstallerEntry, InstallerProgress } from "@riziro/shared/messages";

const PROGRESS_PERIOD_MS = 250;

interface Download {
  http: HttpClient;
  folder: string;
  signal: AbortSignal;
  onProgress(progress: Omit<InstallerProgress, "key">): void;
}

/** The file gets its name only once its content is what the entry says: a file of that name is complete and right. */
export async function downloadInstaller(
  entry: InstallerEntry,
  { http, folder, signal, onProgress }: Download,
): Promise<{ filePath: string; sha256: string }> {
  const { filename } = entry;
  // The name is joined to the folder, so it must not lead out of it. Outside Windows basename does
  // not split at backslashes, hence the explicit test for both separators.
  if (
    !filename ||
    filename === "." ||
    filename === ".." ||
    basename(filename) !== filename ||
    /[\\/\0]/.test(filename)
  ) {
    throw new Error("安装包清单中的文件名无效，已拒绝下载");
  }
  const expected = typeof entry.sha256 === "string" ? entry.sha256.toLowerCase() : "";
  if (!expected) throw new Error("安装包清单没有校验值，已拒绝下载");
  // The main address comes first. An entry that has only a fallback still works.
  const sources = [entry.downloadUrl, entry.fallbackUrl].filter((url) => typeof url === "string" && url !== "");
  if (sources.length === 0) throw new Error("安装包清单缺少有效 URL");

  await mkdir(folder, { recursive: true });
  const filePath = join(folder, filename);
  // Another window may fetch the same file now.
  const partPath = `${filePath}.${randomUUID()}.part`;
  let failure: unknown;
  for (const url of sources as string[]) {
    try {
      const answer = await askFor(http, url, signal);
      await pipeline(counted(answer, entry.sizeBytes, onProgress), createWriteStream(partPath), { signal });
      // Reads the part file back, so the checksum covers what was written to disk and not just
      // what arrived.
      const sha256 = await hashFile(partPath);
      if (sha256 !== expected) throw new Error(`sha256 校验失败：期望 ${expected}，实际 ${sha256}`);
      renamePatiently(partPath, filePath);
      return { filePath, sha256 };
    } catch (error) {
      await rm(partPath, { force: true }).catch(() => {});
      // Throws the reason given to abort instead of the stream's own error, so that callers can
      // recognise a cancelled download by its message.
      if (signal.aborted) throw signal.reason;
      failure = error;
      console.warn(`[Installer] 从 ${url} 下载失败，尝试下一个源：`, error);
    }
  }
  throw failure;
}

async function askFor(http: HttpClient, url: string, signal: AbortSignal): Promise<HttpAnswer> {
  const answer = await followRedirects(http, { url, signal });
  if (answer.status < 200 || answer.status > 299) throw new Error(`HTTP ${answer.status}`);
  return answer;
}

/** Passes the answer on, and tells now and then how far it has come. */
async function* counted(
  { body, headers }: HttpAnswer,
  expectedBytes: number | undefined,
  onProgress: Download["onProgress"],
): AsyncGenerator<Uint8Array> {
  // A missing header becomes NaN and fails the comparison, so the entry's size is used, or 0 for
  // unknown.
  const announced = Number(headers["content-length"]);
  const total = announced > 0 ? announced : (expectedBytes ?? 0);
  let [downloaded, told, toldAt] = [0, 0, 0];
  for await (const piece of body) {
    yield piece;
    downloaded += piece.length;
    const now = performance.now();
    if (now - toldAt < PROGRESS_PERIOD_MS && downloaded !== total) continue;
    // Before the first report there is no earlier time to measure from, so its bytes count as one
    // second's worth. Later, 500,000 new bytes in 250 ms give 2,000,000 per second.
    const seconds = toldAt ? (now - toldAt) / 1000 : 1;
    onProgress({ downloaded, total, speed: Math.round((downloaded - told) / (seconds || 1)) });
    [told, toldAt] = [downloaded, now];
  }
  onProgress({ downloaded: total || downloaded, total: total || downloaded, speed: 0 });
}
