import { createHash } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join, resolve, sep } from "node:path";
import { atomicWriteFile, PathOutsideError, resolveInside } from "@riziro/storage/files";
import { isSafePathSegment } from "@riziro/shared/paths";
import { missingFile, unsafePath } from "./attachment-files";

/** What is given to an agent lies in its workspace, where it may be deleted. A copy keeps it readable. */
export interface WorkspaceFiles {
  /** The real path of the file or, when that is gone or another session's, of the copy made when it was attached. */
  find(path: string, sessionId: string | undefined): string;
  /** Answers where the copy lies, if one could be made. */
  backUp(sessionId: string, path: string): Promise<string | undefined>;
}

export function createWorkspaceFiles(
  safeRoots: readonly string[],
  backupsRoot: string,
  sessionFileAt: (sessionId: string, path: string) => string | undefined,
): WorkspaceFiles {
  /** Two files "a.png" from two folders stay two. */
  function copyOf(sessionId: string, path: string): string {
    const key = createHash("sha256").update(resolve(path)).digest("hex").slice(0, 16);
    return join(backupsRoot, sessionId, key, basename(path));
  }

  /** Versions before 0.1.0 gave it the file's own name: in another session, that may be another file's. */
  const earlierCopyOf = (owner: string, path: string) => join(backupsRoot, owner, basename(path));
  const isOf = (owner: string, path: string, sessionId: string | undefined) =>
    owner === sessionId || resolve(path).split(sep).includes(owner);

  function placeInStores(path: string): string | undefined {
    for (const root of [...safeRoots, backupsRoot].filter(existsSync)) {
      try {
        return resolveInside(root, path);
      } catch (error) {
        if (!(error instanceof PathOutsideError)) throw error;
      }
    }
    return undefined;
  }

  return {
    find(path, sessionId) {
      const place = placeInStores(path) ?? (sessionId ? sessionFileAt(sessionId, path) : undefined);
      if (place && isFile(place)) return place;
      const sessions = existsSync(backupsRoot) ? readdirSync(backupsRoot) : [];
      // A message that was sent again in a new session still names the files of the old one.
      const copy = [
        ...sessions.map((owner) => copyOf(owner, path)),
        ...sessions.filter((owner) => isOf(owner, path, sessionId)).map((owner) => earlierCopyOf(owner, path)),
      ].find(isFile);
      const placeOfCopy = copy && placeInStores(copy);
      if (!placeOfCopy) throw place ? missingFile(path) : unsafePath(path);
      if (place) console.warn(`[附件服务] 附件已被删除，改用备份读取: ${path} → ${copy}`);
      return placeOfCopy;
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
