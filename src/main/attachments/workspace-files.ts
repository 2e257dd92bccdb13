import { createHash } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { atomicWriteFile, PathOutsideError, resolveInside } from "@riziro/session-store/files";
import { isSafePathSegment } from "@riziro/shared/paths";
import { missingFile, unsafePath } from "./attachment-files";

/** What is given to an agent lies in its workspace, where it may be deleted. A copy keeps it readable. */
export interface WorkspaceFiles {
  /** The real path of the file or, when that is gone, of its copy. */
  find(path: string): string;
  /** Answers where the copy lies, if one could be made. */
  backUp(sessionId: string, path: string): Promise<string | undefined>;
}

export function createWorkspaceFiles(
  safeRoots: readonly string[],
  backupsRoot: string,
  sessionFileAt: (path: string) => string | undefined,
): WorkspaceFiles {
  /** Two files "a.png" from two folders stay two. */
  function copyOf(sessionId: string, path: string): string {
    const key = createHash("sha256").update(resolve(path)).digest("hex").slice(0, 16);
    return join(backupsRoot, sessionId, key, basename(path));
  }

  function safePlaceOf(path: string): string {
    for (const root of [...safeRoots, backupsRoot].filter(existsSync)) {
      try {
        return resolveInside(root, path);
      } catch (error) {
        if (!(error instanceof PathOutsideError)) throw error;
      }
    }
    const place = sessionFileAt(path);
    if (!place) throw unsafePath(path);
    return place;
  }

  return {
    find(path) {
      const place = safePlaceOf(path);
      if (isFile(place)) return place;
      const sessions = existsSync(backupsRoot) ? readdirSync(backupsRoot) : [];
      const copy = sessions.map((sessionId) => copyOf(sessionId, path)).find(isFile);
      if (!copy) throw missingFile(path);
      console.warn(`[附件服务] 附件已被删除，改用备份读取: ${path} → ${copy}`);
      return safePlaceOf(copy);
    },
    async backUp(sessionId, path) {
      if (!isSafePathSegment(sessionId.trim()) || !isFile(path)) return undefined;
      try {
        await atomicWriteFile(copyOf(sessionId, path), await readFile(path));
        return copyOf(sessionId, path);
      } catch (error) {
        console.warn("[附件备份] 备份用户附件失败:", path, error);
        return undefined;
      }
    },
  };
}

const isFile = (path: string) => existsSync(path) && statSync(path).isFile();
