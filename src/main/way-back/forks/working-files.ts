import { basename, dirname, join, relative, sep } from "node:path";
import { copyEntry, flushAll, realPathOf } from "@riziro/storage/files";
import { withPathsMoved } from "@riziro/shared/agent-messages";
import type { ForksPorts } from "./ports";

/** Made by tools, often huge, and bound to the place where they were made. */
const NOT_COPIED = ["node_modules", ".venv", "venv", "__pycache__", ".riziro-pi-checkpoints"];

/** For what speaks of files in one session's folder, and is to mean the copies in another's. */
export async function movingPaths(from: string, to: string): Promise<<Value>(value: Value) => Value> {
  // Runtimes and tools also name the folder that a link on the way leads to.
  const [realFrom, realTo] = await Promise.all([from, to].map(realPathOf));
  return (value) => {
    const copy = withPathsMoved(value, from, to);
    return realFrom === from ? copy : withPathsMoved(copy, realFrom!, realTo!);
  };
}

interface FailedPath {
  path: string;
  reason: string;
}

/**
 * Gives a new session its own copy of the files in another's folder. What cannot be copied is logged and left, but on a
 * full disk nothing is done by halves.
 */
export async function passWorkingFiles(
  sessions: ForksPorts["sessions"],
  sourceId: string,
  targetId: string,
): Promise<void> {
  const { workDir, storageDir, errorsLogPath } = sessions.foldersOf(sourceId);
  const target = sessions.prepareFolders(targetId).workDir;
  // A child session may work in its parent's folder: then this is the parent's log.
  const errorsLog = join(workDir, relative(storageDir, errorsLogPath));
  const realWorkDir = await realPathOf(workDir);
  const failed: FailedPath[] = [];
  await copyEntry(workDir, target, {
    isLeftOut: (path, isFolder) =>
      path === errorsLog ||
      (isFolder && NOT_COPIED.includes(basename(path))) ||
      (dirname(path) === workDir && sessions.isOwnState(sourceId, basename(path))),
    /** Through a link that still led into the source, the new session would write there. */
    goalOf(goal) {
      const inside = [workDir, realWorkDir].find((folder) => `${goal}${sep}`.startsWith(folder + sep));
      return inside ? target + goal.slice(inside.length) : goal;
    },
    onFailure: (path, error) => failed.push({ path, reason: (error as Error).message }),
  });
  await flushAll(target);
  if (failed.length > 0) console.warn(`[Agent 会话] fork 工作区有 ${failed.length} 个条目未复制:`, failed);
}
