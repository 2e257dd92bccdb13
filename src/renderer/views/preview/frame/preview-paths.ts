/** Where a previewed file lies, as far as its record tells. The host alone decides what may be read. */
import type { FileAccess } from "@riziro/shared/messages";
import type { FilePreviewState } from "../../../state";

const isAbsolute = (path: string) => /^([\\/]|[a-z]:[\\/])/i.test(path);

/** Models write Windows paths with either slash, and sometimes lose the one before the configuration folder. */
export function normalizePreviewPath(path: string): string {
  if (!/^[a-z]:[\\/]/i.test(path)) return path;
  return path
    .replaceAll("\\", "/")
    .replace(/^(.:)\/+/, "$1/")
    .replace(/^(.:\/Users\/[^/]*?[^/])(\.(?:riziro|dazedo-dez)(?:\/|$))/i, "$1/$2");
}

/** Relative still when nothing says where it begins: the host then looks where the session works. */
export function getPreviewFilePath(state: FilePreviewState, fallbackDir?: string): string {
  const { filePath, previewOnly, basePaths, dirPath, gitRoot } = state;
  if (isAbsolute(filePath)) return normalizePreviewPath(filePath);
  const base = (previewOnly ? basePaths?.[0] : gitRoot) ?? dirPath ?? fallbackDir;
  if (!base) return filePath;
  return normalizePreviewPath(`${base.replace(/[\\/]+$/, "")}/${filePath.replace(/^[\\/]+/, "")}`);
}

/** On whose behalf the host is asked about the file. The folders are places to look in, and open none. */
export function getPreviewAccess(sessionId: string, state: FilePreviewState, fallbackDir?: string): FileAccess {
  const { basePaths = [], gitRoot, dirPath } = state;
  const folders = [...basePaths, gitRoot, dirPath, fallbackDir].flatMap((path) =>
    path ? normalizePreviewPath(path) : [],
  );
  return { sessionId, candidateBasePaths: [...new Set(folders)] };
}

export function getParentDirectory(path: string, fallback: string): string {
  const end = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\"));
  return end > 0 ? path.slice(0, end) : fallback;
}
