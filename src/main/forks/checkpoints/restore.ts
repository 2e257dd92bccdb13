/** Makes a folder again what a checkpoint says it was. What the checkpoint could not hold is left alone. */
import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { chmod, copyFile, lstat, mkdir, mkdtemp, realpath, rename, rm, rmdir, stat, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { PathOutsideError, resolveWithoutLinks } from "@riziro/session-store/files";
import type { Git } from "@riziro/session-store/git";
import { loadCheckpoint, type Checkpoint } from "./manifest";
import { checkpointRepository } from "./repository";
import { walkCheckpointWorkspace, type SkippedEntry } from "./walk";

export interface CheckpointRestoreResult {
  changed: string[];
  skipped: SkippedEntry[];
  incomplete: boolean;
  /** How the folder stands now could not be told, and nothing was changed. */
  failed?: true;
}

/** Throws, with nothing changed, when the checkpoint cannot be read or is another folder's. */
export async function restoreCheckpoint(
  git: Git | undefined,
  path: string,
  folder: string,
): Promise<CheckpointRestoreResult> {
  const checkpoint = await loadCheckpoint(path);
  const cwd = await realpath(folder);
  if (cwd !== checkpoint.cwd) throw new Error("文件检查点取自另一个文件夹，无法在这里恢复");
  const now = await walkCheckpointWorkspace(cwd, checkpoint.limits);
  if (checkpoint.engine !== "git") return putBack(checkpoint, now, path, checkpoint.files);

  const scratch = await mkdtemp(join(dirname(path), "restore-"));
  try {
    if (!git) throw new Error("未检测到可用的 git");
    const repository = checkpointRepository(git, dirname(path));
    const { treeSha } = await repository.writeTree(cwd, now.files);
    const differing = await repository.differing(checkpoint.treeSha, treeSha);
    await repository.extract(checkpoint.treeSha, differing, scratch);
    return await putBack(checkpoint, now, scratch, differing);
  } catch (error) {
    const skipped = [{ path: ".", kind: "dir" as const, reason: (error as Error).message }];
    return { changed: [], skipped, incomplete: true, failed: true };
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}

/** Never throws. `source` holds the files `wanted` as they were. */
async function putBack(
  checkpoint: Checkpoint,
  now: Pick<Checkpoint, "files" | "skipped" | "partial">,
  source: string,
  wanted: readonly string[],
): Promise<CheckpointRestoreResult> {
  const { cwd } = checkpoint;
  const changed: string[] = [];
  const skipped = new Map([...checkpoint.skipped, ...now.skipped].map((entry) => [entry.path, entry]));

  async function attempt(path: string, change: (target: string) => Promise<void>): Promise<void> {
    try {
      await change(resolveWithoutLinks(cwd, path));
      changed.push(path);
      skipped.delete(path);
    } catch (error) {
      const reason = error instanceof PathOutsideError ? `恢复路径经过符号链接: ${path}` : (error as Error).message;
      skipped.set(path, { path, kind: "file", reason });
    }
  }

  async function writeBack(from: string, target: string): Promise<void> {
    await mkdir(dirname(target), { recursive: true });
    const present = await lstat(target).catch(() => undefined);
    // A folder in its place goes only when nothing is left in it.
    if (present?.isDirectory()) await rmdir(target);
    const temporary = join(dirname(target), `.riziro-restore-${randomUUID()}`);
    try {
      await copyFile(from, temporary, constants.COPYFILE_EXCL);
      // Git knows of a file's rights only whether it is a program.
      if (checkpoint.engine === "git" && present?.isFile()) {
        const isProgram = (await stat(from)).mode & 0o100;
        await chmod(temporary, (present.mode & 0o666) | (isProgram && (present.mode & 0o444) >> 2));
      }
      await rename(temporary, target);
    } finally {
      await rm(temporary, { force: true });
    }
  }

  const held = new Set(checkpoint.files);
  const wasThere = (path: string) =>
    held.has(path) || checkpoint.skipped.some((gap) => gap.path === "." || `${path}/`.startsWith(`${gap.path}/`));
  if (!checkpoint.partial) for (const path of now.files) if (!wasThere(path)) await attempt(path, unlink);
  for (const path of wanted) await attempt(path, (target) => writeBack(join(source, path), target));
  return { changed, skipped: [...skipped.values()], incomplete: checkpoint.partial || now.partial || skipped.size > 0 };
}
