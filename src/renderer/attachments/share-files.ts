import { desktopAPI } from "../lib/desktop-api";
import { base64Of } from "../lib/base64";
import { isLarge } from "./upload";
import { uploadFolder } from "./upload-folder";

/**
 * Gives files to all sessions of a workspace, as copies. Folders and large files are read where they lie, unless that is
 * far away from the agents.
 */
export async function shareFiles(
  workspaceSlug: string,
  files: readonly File[],
  folders: readonly File[] = [],
  /** The workspace's agents work on another machine, which reads nothing here. */
  { isFarAway = false } = {},
) {
  if (isFarAway && files.some(isLarge)) throw new Error("超过 100MB 的文件不能传到另一台设备上");
  for (const folder of folders) {
    const path = await pathOf(folder);
    if (isFarAway) await uploadFolder({ to: { workspaceSlug }, path });
    else await desktopAPI.attachWorkspaceDirectory({ workspaceSlug, directoryPath: path });
  }
  for (const file of files) {
    if (isLarge(file)) await desktopAPI.attachWorkspaceFile({ workspaceSlug, filePath: await pathOf(file) });
    else {
      const copy = { filename: file.name, data: await base64Of(file) };
      await desktopAPI.saveFilesToWorkspaceFiles({ workspaceSlug, files: [copy] });
    }
  }
}

async function pathOf(file: File): Promise<string> {
  const path = await desktopAPI.getPathForFile(file).catch(() => "");
  if (path) return path;
  throw new Error(`「${file.name}」无法取得本地路径，请先保存到磁盘上`);
}
