import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Git } from "@riziro/session-store/git";
import { loadOutline, type CheckpointOutline } from "./manifest";
import { checkpointRepository, REPOSITORY_NAME } from "./repository";

export const DEFAULT_CAPS = { maxCount: 40, maxBytes: 2 * 1024 ** 3 };

/**
 * Keeps the newest of the bound checkpoints that fit the caps, and resolves with their names. Everything else but
 * `reserved` goes, what a killed host has left too: nobody else works in the folder meanwhile.
 */
export async function pruneCheckpoints(
  git: Git | undefined,
  sessionDir: string,
  { boundOldestFirst, reserved }: { boundOldestFirst: readonly string[]; reserved: string },
  { maxCount, maxBytes } = DEFAULT_CAPS,
): Promise<Set<string>> {
  const kept = new Map<string, CheckpointOutline>();
  let copiedBytes = 0;
  let repoBytes = 0;
  for (const name of [...new Set(boundOldestFirst.toReversed())].slice(0, maxCount)) {
    const checkpoint = await loadOutline(join(sessionDir, name)).catch(() => undefined);
    if (!checkpoint) continue;
    if (checkpoint.engine === "git") repoBytes = Math.max(repoBytes, checkpoint.repoBytes);
    else copiedBytes += checkpoint.bytes;
    if (kept.size > 0 && copiedBytes + repoBytes > maxBytes) break;
    kept.set(name, checkpoint);
  }

  const refs = [...kept.values()].flatMap((checkpoint) => (checkpoint.engine === "git" ? checkpoint.ref : []));
  const stays = (name: string) =>
    kept.has(name) || name.startsWith(reserved) || (name === REPOSITORY_NAME && refs.length > 0);
  const gone = (await readdir(sessionDir)).filter((name) => !stays(name));
  for (const name of gone)
    await rm(join(sessionDir, name), { recursive: true, force: true, maxRetries: 3, retryDelay: 50 });
  if (git && gone.length > 0 && refs.length > 0) await checkpointRepository(git, sessionDir).keepOnly(refs);
  return new Set(kept.keys());
}
