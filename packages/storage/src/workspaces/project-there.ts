import { existsSync, opendirSync } from "node:fs";
import { join } from "node:path";

/**
 * Whether a project's folder is where it should be. An empty one is not the project: that is what a disk leaves behind
 * which is not connected, and all that was written there would be gone from sight when it is back.
 */
export function isProjectThere(rootPath: string | undefined): rootPath is string {
  if (rootPath === undefined) return false;
  if (existsSync(join(rootPath, ".riziro"))) return true;
  try {
    const folder = opendirSync(rootPath);
    try {
      return folder.readSync() !== null;
    } finally {
      folder.closeSync();
    }
  } catch {
    return false;
  }
}

export class ProjectMovedError extends Error {
  constructor(rootPath: string) {
    super(`项目文件夹已被移走或删除，请重新定位项目: ${rootPath}`);
  }
}
