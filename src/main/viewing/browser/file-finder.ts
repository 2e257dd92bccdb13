import { stat } from "node:fs/promises";
import { isWithin, realPathOf, writtenPath } from "@riziro/storage/files";
import { isCoreSessionId } from "@riziro/shared/core-target";
import type { Files } from "../../workplace/files";
import type { Sessions } from "../../workplace/sessions";
import type { BrowserPreviewPorts } from "./previews";

const OUT_OF_REACH = "本地预览路径不在当前 Agent 已授权的项目或附加目录内。";

export interface FileFinderPorts {
  homeDir: string;
  sessions: Pick<Sessions, "foldersOf">;
  files: Pick<Files, "pathInReach">;
  /** Here lie copies of what Cores have. */
  copiesOfCores: string;
}

/** The file that somebody wants to see in a tab: its real path, if the session works there. */
export function createFileFinder({
  homeDir,
  sessions,
  files,
  copiesOfCores,
}: FileFinderPorts): BrowserPreviewPorts["locateFile"] {
  return async ({ sessionId, filePath, baseDir }) => {
    if (!filePath.trim()) throw new Error("本地预览路径不能为空。");
    if (isCoreSessionId(sessionId)) {
      // A Core's agent works elsewhere, and sees nothing else of this machine.
      const [copies, copy] = await Promise.all([copiesOfCores, filePath].map(realPathOf));
      if (!isWithin(copies!, copy!)) throw new Error(OUT_OF_REACH);
      return copy!;
    }
    const { cwd } = sessions.foldersOf(sessionId);
    const path = writtenPath(baseDir ?? cwd, filePath, homeDir);
    const found = await stat(path).catch(() => undefined);
    if (!found?.isFile()) throw new Error(`本地预览文件不存在或不是文件: ${filePath}`);
    const real = await files.pathInReach(path, { sessionId });
    if (!real) throw new Error(OUT_OF_REACH);
    return real;
  };
}
