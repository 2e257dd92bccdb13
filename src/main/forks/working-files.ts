import { constants } from "node:fs";
import { copyFile, mkdir, readdir, readlink, rm, symlink } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import type { ForksPorts } from "./ports";

/** Made by tools, often huge, and bound to the place where they were made. */
const NOT_COPIED = ["node_modules", ".venv", "venv", "__pycache__", ".riziro-pi-checkpoints"];

interface FailedPath {
  path: string;
  reason: string;
}

/** Gives a new session its own copy of the files in another's folder. What cannot be copied is logged and left. */
export async function passWorkingFiles(
  sessions: ForksPorts["sessions"],
  sourceId: string,
  targetId: string,
): Promise<void> {
  const { workDir, errorsLogPath } = sessions.foldersOf(sourceId);
  const isOwnState = (path: string) =>
    path === errorsLogPath || (dirname(path) === workDir && sessions.isOwnState(sourceId, basename(path)));
  const failed = await copyWorkingFiles(workDir, sessions.prepareFolders(targetId).workDir, isOwnState);
  if (failed.length > 0) console.warn(`[Agent 会话] fork 工作区有 ${failed.length} 个条目未复制:`, failed);
}

/** No link is followed, and an entry that fails stops no other. */
async function copyWorkingFiles(
  source: string,
  target: string,
  isOwnState: (path: string) => boolean,
): Promise<FailedPath[]> {
  const failed: FailedPath[] = [];

  async function attempt(path: string, step: () => Promise<unknown>): Promise<void> {
    await step().catch((error: Error) => failed.push({ path, reason: error.message }));
  }

  /** Through a link that still led into the source, the new session would write there. */
  async function copyLink(from: string, to: string): Promise<void> {
    const goal = await readlink(from);
    await rm(to, { recursive: true, force: true });
    await symlink(`${goal}${sep}`.startsWith(source + sep) ? target + goal.slice(source.length) : goal, to);
  }

  async function copyFolder(from: string, to: string): Promise<void> {
    await mkdir(to, { recursive: true });
    for (const entry of await readdir(from, { withFileTypes: true })) {
      const [one, other] = [join(from, entry.name), join(to, entry.name)];
      if (isOwnState(one)) continue;
      if (entry.isFile()) await attempt(one, () => copyFile(one, other, constants.COPYFILE_FICLONE));
      else if (entry.isSymbolicLink()) await attempt(one, () => copyLink(one, other));
      else if (entry.isDirectory() && !NOT_COPIED.includes(entry.name))
        await attempt(one, () => copyFolder(one, other));
    }
  }

  await attempt(source, () => copyFolder(source, target));
  return failed;
}
