import { existsSync } from "node:fs";
import { copyFile, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { resolveWithoutLinks } from "@riziro/session-store/files";

/**
 * Gives a project's new folder the conversations, memory and whatever else of ours it lacks. What it has stays. Answers
 * warnings.
 */
export async function copyOurs(oldRoot: string, newRoot: string): Promise<string[]> {
  const failures: string[] = [];

  async function copy(...steps: string[]): Promise<void> {
    for (const entry of await readdir(join(oldRoot, ...steps), { withFileTypes: true })) {
      const path = [...steps, entry.name];
      try {
        // Whoever made the folder may have put links there.
        const place = resolveWithoutLinks(newRoot, join(newRoot, ...path));
        if (entry.isDirectory()) {
          await mkdir(place, { recursive: true });
          await copy(...path);
        } else if (entry.isFile() && !existsSync(place)) await copyFile(join(oldRoot, ...path), place);
      } catch (error) {
        console.warn(`[Agent 工作区] 重新定位时没能带上 ${path.join("/")}:`, error);
        failures.push(entry.name);
      }
    }
  }
  await copy(".riziro").catch(() => {}); // nothing was there
  return failures.length > 0 ? [`有 ${failures.length} 项没能从原来的文件夹带过来，它们还在那里：${oldRoot}`] : [];
}
