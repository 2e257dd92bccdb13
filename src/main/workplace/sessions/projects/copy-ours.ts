import { existsSync, lstatSync } from "node:fs";
import { copyFile, mkdir, readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import {
  compareLogs,
  copyEntry,
  flushAll,
  isWithin,
  renamePatiently,
  resolveWithoutLinks,
  stepsWithin,
} from "@riziro/storage/files";
import { PROJECT_FOLDER, PROJECT_LOG } from "../log-files";

/**
 * Gives a project's new folder the conversations, memory and whatever else of ours it lacks. What it has stays, but for
 * conversations that went on in the old folder. Answers warnings.
 */
export async function copyOurs(oldRoot: string, newRoot: string): Promise<string[]> {
  const failures: string[] = [];
  let parted = 0;

  async function copy(steps: readonly string[], isNewer = false): Promise<void> {
    for (const entry of await readdir(join(oldRoot, ...steps), { withFileTypes: true })) {
      const path = [...steps, entry.name];
      try {
        // Whoever made the folder may have put links there.
        const place = resolveWithoutLinks(newRoot, join(newRoot, ...path));
        if (entry.isDirectory()) {
          await mkdir(place, { recursive: true });
          await copy(path, isNewer || (await wentOn(path, place)));
        } else if (entry.isFile() && (isNewer || !existsSync(place))) {
          // Cut off in the middle, it would pass for all that there was.
          const next = join(dirname(place), ".copying.tmp");
          await copyFile(join(oldRoot, ...path), next);
          renamePatiently(next, place);
        } else if (entry.isSymbolicLink() && !lstatSync(place, { throwIfNoEntry: false })) {
          const goalOf = (goal: string) =>
            isWithin(oldRoot, goal) ? join(newRoot, ...stepsWithin(oldRoot, goal)) : goal;
          await copyEntry(join(oldRoot, ...path), place, { goalOf });
        }
      } catch (error) {
        console.warn(`[Agent 工作区] 重新定位时没能带上 ${path.join("/")}:`, error);
        failures.push(entry.name);
      }
    }
  }

  /** For the folder of a session that is in both: all that belongs to its conversation comes with that. */
  async function wentOn(steps: readonly string[], place: string): Promise<boolean> {
    const [old, own] = [join(oldRoot, ...steps, PROJECT_LOG), join(place, PROJECT_LOG)];
    if (steps[1] !== "sessions" || steps.length !== 3 || !existsSync(old) || !existsSync(own)) return false;
    const relation = await compareLogs(own, old);
    if (relation === "parted") parted++;
    return relation === "behind" || relation === "lost";
  }

  await copy([PROJECT_FOLDER]).catch(() => {}); // nothing was there
  await flushAll(join(newRoot, PROJECT_FOLDER));
  return [
    ...(failures.length > 0 ? [`有 ${failures.length} 项没能从原来的文件夹带过来，它们还在那里：${oldRoot}`] : []),
    ...(parted > 0
      ? [`有 ${parted} 个会话在两个文件夹里各有新的内容，现在显示新位置的；原来的还在那里：${oldRoot}`]
      : []),
  ];
}
