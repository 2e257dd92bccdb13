import { existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { formerDirectoryName } from "./config-root";

/**
 * Brings the data of the product's former name along, once. It concerns the default folder in the home directory,
 * also when this start uses another root. Runs before any store opens; a failure does not stop the start.
 */
export function moveFormerRoot(homeDirectory: string, directoryName: string): void {
  const formerName = formerDirectoryName(directoryName);
  const target = join(homeDirectory, directoryName);
  const former = join(homeDirectory, formerName);
  try {
    if (existsSync(target) || !existsSync(former)) return;
    console.info(`[迁移] 从 ~/${formerName}/ 迁移到 ~/${directoryName}/`);
    renameSync(former, target);
    console.info("[迁移] 数据迁移完成");
  } catch (error) {
    console.error("[迁移] 数据迁移失败（不影响使用）:", error);
  }
}
