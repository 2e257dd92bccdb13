/** Where a page may ask git on a session's behalf: in the session's reach, and in the worktrees of its repositories. */
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { isWithin, realPathOf, stepsWithin } from "@riziro/storage/files";
import type { GitFileRequest } from "@riziro/shared/messages";
import type { RepositoryFile } from "./changed-file";
import type { GitPorts } from "./ports";
import type { Repositories } from "./repositories";

export const isText = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && !value.includes("\0");

export class UnsafePathError extends Error {
  constructor(path: string) {
    super(`不安全的路径: ${path}`);
  }
}

export async function openAccess({ files }: GitPorts, repositories: Repositories, sessionId: unknown) {
  const { holds, isSafe, realInside } = await files.repositoryReach(isText(sessionId) ? { sessionId } : {});

  async function holdsWithWorktrees(real: string): Promise<boolean> {
    if (holds(real)) return true;
    const root = isSafe(real) ? await repositories.findGitRoot(real) : undefined;
    const main = root && (await repositories.mainWorktreeOf(root));
    return main !== undefined && holds(main);
  }

  async function folder(path: unknown): Promise<string | undefined> {
    const real = isText(path) && isAbsolute(path) ? await realPathOf(path) : undefined;
    if (real && (await holdsWithWorktrees(real))) return real;
    console.warn("[IPC] 拒绝越界路径:", path);
    return undefined;
  }

  /** The file itself must be in reach: its repository may begin above the folder that the session works in. */
  async function fileIn(root: string, given: string): Promise<RepositoryFile> {
    const wanted = resolve(root, given);
    const parent = await realPathOf(dirname(wanted));
    const real = join(parent, basename(wanted));
    const steps = stepsWithin(root, real);
    const isPlain = isAbsolute(given) || (!given.split(/[\\/]/).includes("..") && parent === dirname(wanted));
    const isInside = isWithin(root, parent) && !steps.some((step) => step.toLowerCase() === ".git");
    if (!isPlain || !isInside || !isSafe(real) || !(holds(real) || (await holdsWithWorktrees(parent)))) {
      throw new UnsafePathError(given);
    }
    return { root, path: steps.join("/") };
  }

  /** Undefined when the folder is out of reach. Without a repository the folder stands in for its root. */
  async function file({ dirPath, filePath, gitRoot }: GitFileRequest) {
    const start = await folder(dirPath);
    if (!start) return undefined;
    const named = isText(gitRoot) && isAbsolute(gitRoot) ? await realPathOf(gitRoot) : undefined;
    const root = await repositories.findGitRoot(named ?? start);
    if (named && root !== named) return undefined;
    return { ...(await fileIn(root ?? start, filePath)), isInRepository: root !== undefined };
  }

  return { realInside, isSafe, folder, fileIn, file };
}
