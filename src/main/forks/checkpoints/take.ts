/** A checkpoint of a working folder: in git where there is one that works, and otherwise as a plain copy. */
import { createHash, randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Git } from "@riziro/session-store/git";
import { COPY_MANIFEST, loadCheckpoint, writeManifest, type Checkpoint } from "./manifest";
import { checkpointRepository } from "./repository";
import { megabytes, walkCheckpointWorkspace, type CheckpointLimits, type WorkspaceWalk } from "./walk";

interface CheckpointOrder {
  git: Git | undefined;
  sessionDir: string;
  /** A real path. */
  cwd: string;
  limits: CheckpointLimits;
  /** The name of the session's newest one, which serves again when nothing has changed. */
  newest: string | undefined;
  /** How the folder looked when a checkpoint was taken, by the checkpoint's name. */
  looks: Map<string, string>;
}

/** Clocks of disks are coarse: after a change this fresh, another one could leave the folder looking the same. */
const SETTLED_MS = 2000;

const UNSTORABLE = "写入 git 对象失败（可能被占用）";

/** Resolves with its name in the session's folder. */
export async function takeCheckpoint(order: CheckpointOrder): Promise<string> {
  const { cwd, limits, sessionDir, newest = "", looks } = order;
  const begunAt = Date.now();
  const look = createHash("sha1");
  let isSettled = true;
  const walk = await walkCheckpointWorkspace(cwd, limits, (path, { size, mtimeMs, ctimeMs, ino, mode }) => {
    look.update(JSON.stringify([path, size, mtimeMs, ctimeMs, ino, mode]));
    isSettled &&= ctimeMs < begunAt - SETTLED_MS;
  });
  const looksNow = look.update(JSON.stringify([cwd, limits, walk.skipped, walk.partial])).digest("hex");
  const before = newest ? await loadCheckpoint(join(sessionDir, newest)).catch(() => undefined) : undefined;
  // Git would find that out with several processes, and each one that starts holds up the host.
  if (before && looks.get(newest) === looksNow) return newest;
  const name = await store(order, walk, before);
  looks.delete(newest);
  if (isSettled) looks.set(name, looksNow);
  return name;
}

async function store(
  { git, sessionDir, cwd, limits, newest }: CheckpointOrder,
  walk: WorkspaceWalk,
  before: Checkpoint | undefined,
): Promise<string> {
  const id = `${Date.now()}-${randomBytes(4).readUInt32BE().toString(36)}`;
  const isAsBefore = (now: Partial<Checkpoint>) =>
    before && isDeepStrictEqual(before, { ...before, ...now, cwd, limits, partial: walk.partial });

  async function intoGit(repository: ReturnType<typeof checkpointRepository>): Promise<string> {
    const { treeSha, failures } = await repository.writeTree(cwd, walk.files);
    const skipped = [...walk.skipped, ...failures.map((path) => ({ path, kind: "file" as const, reason: UNSTORABLE }))];
    if (isAsBefore({ engine: "git", treeSha, skipped })) return newest!;
    const ref = repository.refOf(id);
    const commitSha = await repository.commit(
      treeSha,
      ref,
      `riziro-pi-checkpoint ${id}\ncwd ${cwd}\nfiles ${walk.files.length}`,
    );
    const { partial, bytes } = walk;
    const files = walk.files.filter((path) => !failures.includes(path));
    await writeManifest(join(sessionDir, `${id}.json`), {
      version: 3,
      engine: "git",
      treeSha,
      commitSha,
      ref,
      dir: repository.dir,
      cwd,
      files,
      skipped,
      partial,
      bytes,
      repoBytes: await repository.measure(),
      createdAt: Date.now(),
      limits,
    });
    warnOfGaps({ ...walk, skipped }, limits);
    return `${id}.json`;
  }

  async function intoCopy(): Promise<string> {
    if (walk.files.length === 0 && isAsBefore({ files: [], skipped: walk.skipped })) return newest!;
    const folder = join(sessionDir, id);
    const held: WorkspaceWalk = { ...walk, files: [], skipped: [...walk.skipped] };
    for (const path of walk.files) {
      try {
        if (path === COPY_MANIFEST) throw new Error("与检查点清单同名");
        await mkdir(dirname(join(folder, path)), { recursive: true, mode: 0o700 });
        await copyFile(join(cwd, path), join(folder, path), constants.COPYFILE_FICLONE);
        held.files.push(path);
      } catch (error) {
        held.skipped.push({ path, kind: "file", reason: (error as Error).message });
      }
    }
    await writeManifest(folder, { version: 2, ...held, limits, cwd }).catch(async (cause: Error) => {
      await rm(folder, { recursive: true, force: true });
      throw new Error(`写入复制检查点清单失败: ${cause.message}`, { cause });
    });
    warnOfGaps(held, limits);
    return id;
  }

  // Most sessions never have a file, and need no repository for that.
  if (walk.files.length === 0) return intoCopy();
  try {
    if (!git) throw new Error("未检测到可用的 git");
    await mkdir(sessionDir, { recursive: true, mode: 0o700 });
    return await intoGit(checkpointRepository(git, sessionDir));
  } catch (error) {
    console.warn(`[Pi 检查点] git 引擎不可用（${(error as Error).message}），降级为全量复制`);
    return intoCopy();
  }
}

function warnOfGaps({ skipped, partial }: WorkspaceWalk, { maxTotalBytes }: CheckpointLimits): void {
  const first = skipped.slice(0, 5).map(({ path, reason }) => `${path}(${reason})`);
  if (skipped.length > 0)
    console.warn(`[Pi 检查点] ${skipped.length} 项内容未纳入基线，回退时不会被删除: ${first.join(", ")}`);
  if (partial)
    console.warn(`[Pi 检查点] 基线不完整（超过 ${megabytes(maxTotalBytes)}），回退时将只恢复、不删除失败期间的产物`);
}
