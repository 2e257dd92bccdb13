import { messageCatalog, type FolderUploadRequest, type SavedFile, type UploadedFolder } from "@riziro/shared/messages";
import { askCore } from "../ask-core";
import { markSelection, type CoreTargets } from "../selection";

export interface FolderToUpload extends Pick<UploadedFolder, "leftOut"> {
  name: string;
  files: readonly { folders: string[]; name: string; data: Uint8Array }[];
}

/** A folder of this machine as a copy on the Core. Who works there reads nothing here. */
export async function uploadFolder(
  targets: CoreTargets,
  { to }: Pick<FolderUploadRequest, "to">,
  read: () => Promise<FolderToUpload | null>,
  windowId: string,
): Promise<UploadedFolder | null> {
  // The person may take their time to choose one. Workspaces have the same names on many Cores.
  const isCurrent = markSelection(targets, windowId);
  const folder = await read();
  if (!folder) return null;
  if (!isCurrent()) throw new Error("Core 已切换，文件夹没有上传");
  const { name: top, leftOut } = folder;
  if (folder.files.length === 0) throw new Error(`文件夹「${top}」里没有可以上传的文件`);
  const files = folder.files.map(({ folders, name, data }) => ({
    ...{ folders: [top, ...folders], filename: name },
    data: Buffer.from(data.buffer, data.byteOffset, data.length).toString("base64"),
  }));
  const name = "sessionId" in to ? "agent:save-files-to-session" : "agent:save-files-to-workspace";
  const asked = { name, service: messageCatalog[name].core!, args: [{ ...to, files }], windowId } as const;
  const [saved] = (await askCore(targets, asked)) as SavedFile[];
  if (!saved) throw new Error(`文件夹「${top}」没有保存`);
  const { filename, targetPath } = saved;
  const [ownName] = filename.split(/[\\/]/);
  return { path: targetPath.slice(0, -filename.length) + ownName, leftOut };
}
