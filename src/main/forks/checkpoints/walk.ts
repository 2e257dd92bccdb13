/** Which files of a working folder a checkpoint holds. Links are never followed. Paths are relative, with "/". */
import type { Dirent, Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

export interface CheckpointLimits {
  maxFileBytes: number;
  maxTotalBytes: number;
}

export interface SkippedEntry {
  /** "." is the whole folder. */
  path: string;
  kind: "file" | "dir";
  reason: string;
}

export interface WorkspaceWalk {
  files: string[];
  skipped: SkippedEntry[];
  bytes: number;
  /** It stopped at the limit for all files together. */
  partial: boolean;
}

export const DEFAULT_LIMITS: CheckpointLimits = { maxFileBytes: 50 * 1024 ** 2, maxTotalBytes: 1024 ** 3 };

const namesIn = (text: string) => new Set(text.split(/\s+/));
const NEVER_ENTERED = namesIn(`.git node_modules .riziro-pi-checkpoints .claude .cache .next .nuxt .parcel-cache
  .pytest_cache .mypy_cache .turbo .venv __pycache__ coverage dist target venv`);
const NEVER_TAKEN = namesIn(".git .DS_Store Thumbs.db desktop.ini LOCK SingletonLock SingletonCookie SingletonSocket");
/** A folder with this file is a browser's profile. */
const OF_BROWSER = "Local State";

/**
 * Rejects for no unreadable file or folder: each becomes a skipped entry. `see` gets every file
 * whose stats could be read up to the stop, even one too large to hold, so a caller's fingerprint
 * covers those too.
 */
export async function walkCheckpointWorkspace(
  root: string,
  limits: CheckpointLimits,
  see: (path: string, stats: Stats) => void = () => {},
): Promise<WorkspaceWalk> {
  const walk: WorkspaceWalk = { files: [], skipped: [], bytes: 0, partial: false };
  const skip = (path: string, kind: SkippedEntry["kind"], reason: string) =>
    void walk.skipped.push({ path, kind, reason });

  function take(path: string, stats: Stats | Error): void {
    if (stats instanceof Error) return skip(path, "file", stats.message);
    see(path, stats);
    const { size } = stats;
    if (size > limits.maxFileBytes) {
      skip(path, "file", `超过单文件快照上限（${megabytes(size)} > ${megabytes(limits.maxFileBytes)}）`);
    } else if (walk.bytes + size > limits.maxTotalBytes) walk.partial = true;
    else {
      walk.bytes += size;
      walk.files.push(path);
    }
  }

  async function enter(folder: string): Promise<void> {
    // `skip` returns undefined, which ends this folder below. For the root the entry is ".", which
    // a restore takes to cover every path.
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error: Error) =>
      skip(folder || ".", "dir", error.message),
    );
    // A profile is left out without a skipped entry; the root, whose path is empty, is exempt.
    if (!entries || (folder && entries.some(({ name }) => name === OF_BROWSER))) return;
    const statsOf = (entry: Dirent) => lstat(join(root, folder, entry.name)).catch((error: Error) => error);
    // Stats are read together but used in listing order, and are false for whatever is no regular
    // file.
    const stats = await Promise.all(entries.map(async (entry) => entry.isFile() && statsOf(entry)));
    for (const [place, entry] of entries.entries()) {
      // A nested call may have set this, so each level checks before its next entry.
      if (walk.partial) return;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory()) await (NEVER_ENTERED.has(entry.name) || enter(path));
      else if (NEVER_TAKEN.has(entry.name)) continue;
      else if (entry.isSymbolicLink()) skip(path, "dir", "符号链接未纳入文件检查点");
      else if (stats[place]) take(path, stats[place]);
    }
  }

  await enter("");
  return walk;
}

export const megabytes = (bytes: number) => `${(bytes / 1024 ** 2).toFixed(1)} MB`;
