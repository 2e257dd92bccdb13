import { realpathSync } from "node:fs";
import { PathOutsideError, resolveInside } from "../files";

/** Refuses a session path of a project that leaves the project, by its name or through links on the way. */
export function assertProjectSessionPathInside(projectRoot: string, targetPath: string): void {
  if (!exists(projectRoot)) return;
  try {
    resolveInside(projectRoot, targetPath);
  } catch (error) {
    if (!(error instanceof PathOutsideError)) throw error;
    throw new PathOutsideError("symlink-escape", describe(error, targetPath), error.link);
  }
}

function describe({ link }: PathOutsideError, targetPath: string): string {
  if (!link) return `项目会话路径指向项目外: ${targetPath}`;
  return link.target
    ? `项目会话路径的符号链接指向项目外: ${link.path} -> ${link.target}`
    : `项目会话路径的符号链接无法解析: ${link.path}`;
}

function exists(path: string): boolean {
  try {
    realpathSync(path);
    return true;
  } catch {
    return false;
  }
}
