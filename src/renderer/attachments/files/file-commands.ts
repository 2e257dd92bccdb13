/** What can be done with a file of a session, wherever it is named. Every failure is told in the host's words. */
import type { FileAccess } from "@riziro/shared/messages";
import { aloud } from "../../lib/aloud";
import { desktopAPI } from "../../lib/desktop-api";
import { legibleName, parentOf } from "../../lib/paths";
import { toast } from "../../lib/toast";
import { openFileInBrowser, type FilePreviewRequest, type Store } from "../../state";

/** In the application that the system has for it, or in the named editor. */
export async function openOutside(path: string, access: FileAccess, editor?: string): Promise<void> {
  await aloud(
    `无法打开“${legibleName(path)}”`,
    desktopAPI.systemOpenFile(path, editor, access).then((outcome) => {
      if (outcome === "revealed") toast.info(`“${legibleName(path)}”打开就会运行，所以只在文件夹中显示`);
    }),
  );
}

export const showInFolder = (path: string, access: FileAccess) =>
  aloud("无法在文件夹中显示", desktopAPI.showAttachedInFolder(path, access));

/** For what lies with a Core, which has no folder here. */
export async function saveHere(path: string, access: FileAccess): Promise<void> {
  await aloud(
    `“${legibleName(path)}”没有保存`,
    desktopAPI.saveFileCopy(path, access).then((isSaved) => isSaved && toast.success(`已保存“${legibleName(path)}”`)),
  );
}

export const openInOwnWindow = (sessionId: string, request: FilePreviewRequest) =>
  aloud(
    "没能打开新窗口",
    desktopAPI.openDetachedPreview({ dirPath: parentOf(request.filePath), ...request, sessionId }),
  );

/** In a page of its session's browser. */
export const openInBrowser = (store: Store, sessionId: string, path: string, options?: { isOnline: true }) =>
  aloud(`没能在浏览器中打开“${legibleName(path)}”`, openFileInBrowser(store, sessionId, path, options));

export async function copyPath(path: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(path);
    toast.success("完整路径已复制");
  } catch {
    toast.error("复制路径失败");
  }
}

/** An edited file opens with what has changed in it, as long as git knows how it was. */
export async function changesOf(path: string, sessionId: string): Promise<FilePreviewRequest> {
  const dirPath = parentOf(path);
  const contents = await desktopAPI.getDiffContents({ dirPath, filePath: path, sessionId }).catch(() => null);
  const hasChanged = Boolean(contents?.oldContent) && contents?.oldContent !== contents?.newContent;
  return hasChanged ? { filePath: path, dirPath, previewOnly: false } : { filePath: path };
}
