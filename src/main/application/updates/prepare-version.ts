/** Puts a new version beside the one that runs, which is not touched. */
import { readFileSync } from "node:fs";
import { mkdir, readdir, rm, statfs, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { runProcess, tarProgram } from "@riziro/desktop/processes";
import { sizeText } from "@riziro/shared";
import { filesAt, flushAll, renamePatiently } from "@riziro/storage/files";
import { linkTree, type Installation } from "@riziro/storage/installation";
import { releaseSchema, type OfferedRelease, type Release } from "@riziro/shared/release-feed";
import { compareVersions } from "@riziro/shared/releases";

/** What the system needs beside us. */
const SPARE_BYTES = 64 * 1024 * 1024;

export function readRelease(installation: Installation, version: string): Release | undefined {
  try {
    const file = join(installation.folderOf(version), "release.json");
    return releaseSchema.parse(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    return undefined;
  }
}

/**
 * The version lies there whole already, from an earlier time. What a virus scanner takes or a bad disk loses is missed.
 */
export async function isPrepared(installation: Installation, { release }: OfferedRelease): Promise<boolean> {
  const { version, parts } = release;
  if (JSON.stringify(readRelease(installation, version)) !== JSON.stringify(release)) return false;
  for (const { entries, bytes } of parts) {
    const places = entries.map((entry) => join(installation.folderOf(version), entry));
    let found = 0;
    for await (const { stats } of filesAt(...places)) if (stats.isFile()) found += stats.size;
    if (found !== bytes) return false;
  }
  return true;
}

/** What the running version lacks. */
export function missingParts(installed: Release | undefined, { release, packages }: OfferedRelease) {
  const known = new Set(installed?.parts.map(({ id }) => id));
  return release.parts
    .filter(({ id }) => !known.has(id))
    .map(({ id, bytes }) => {
      const offered = packages[id];
      if (!offered) throw new Error("更新源缺少这个版本的一部分");
      return { id, unpackedBytes: bytes, ...offered };
    });
}

export async function assertRoom(installation: Installation, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(installation.folder);
  const free = bavail * bsize;
  if (free < bytes + SPARE_BYTES) {
    throw new Error(`磁盘空间不足：更新需要 ${sizeText(bytes + SPARE_BYTES)}，还剩 ${sizeText(free)}`);
  }
}

interface Preparation {
  installation: Installation;
  running: string;
  offer: OfferedRelease;
  /** Where a fetched part lies. */
  packageOf(id: string): string;
  signal: AbortSignal;
}

export async function prepareVersion(preparation: Preparation): Promise<void> {
  const { installation, offer } = preparation;
  const { version } = offer.release;
  const target = installation.folderOf(version);
  // Not beside the others: the starter takes what it runs with from any of them.
  const unfinished = join(installation.folder, "downloads", version);
  await rm(unfinished, { recursive: true, force: true });
  try {
    await fill(unfinished, preparation);
    await rm(target, { recursive: true, force: true });
    renamePatiently(unfinished, target);
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true });
    throw error;
  }
}

async function fill(folder: string, { installation, running, offer, packageOf, signal }: Preparation): Promise<void> {
  await mkdir(folder, { recursive: true });
  const fetched = new Set(missingParts(readRelease(installation, running), offer).map(({ id }) => id));
  for (const { id, entries } of offer.release.parts) {
    signal.throwIfAborted();
    if (!fetched.has(id)) {
      for (const entry of entries) await linkTree(installation.folderOf(running), folder, entry);
      continue;
    }
    // That of Windows reads its arguments in the system's code page, which may lack a letter of the person's folders.
    const args = ["-xzf", relative(folder, packageOf(id)), "--no-same-owner"];
    const { exitCode, stderr } = await runProcess(tarProgram(), args, { cwd: folder, signal });
    if (exitCode === 0) {
      // A file that a power cut leaves empty could show itself weeks later.
      await flushAll(...entries.map((entry) => join(folder, entry)));
      continue;
    }
    // The unpacking program tells of a full disk in English, if at all.
    await assertRoom(installation, 0);
    throw new Error(`无法解压更新包：${stderr.trim().split("\n")[0]}`);
  }
  await writeFile(join(folder, "release.json"), JSON.stringify(offer.release));
  await flushAll(join(folder, "release.json"));
}

/**
 * Once the running version has proven itself. It stays, with the one before, and one that waits for the person to restart.
 */
export async function removeOldVersions(installation: Installation): Promise<void> {
  const { current, previous, left } = installation.choice();
  const isWaiting = (name: string) => /^\d/.test(name) && name !== left && compareVersions(name, current) > 0;
  for (const name of await readdir(installation.folderOf("."))) {
    if (name === current || name === previous || isWaiting(name)) continue;
    // On Windows the first session of a new version still runs with the Node.js of an old one.
    await rm(installation.folderOf(name), { recursive: true, force: true }).catch((error: unknown) =>
      console.warn(`[更新] 无法清理旧版本 ${name}:`, error),
    );
  }
}
