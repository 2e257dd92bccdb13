/*
 * Uploads a folder through the host, asking for one first if the request names none, and tells the
 * person how it went. Files that were left out are listed with the reason for each.
 */
import { nameSome } from "@riziro/shared";
import type { FolderUploadRequest, LeftOutFile } from "@riziro/shared/messages";
import { desktopAPI } from "../lib/desktop-api";
import { legibleName } from "../lib/paths";
import { toast } from "../lib/toast";
import { whileWaiting } from "../lib/while-waiting";

/**
 * Being a Record over the reasons, it fails to compile when a new one has no text here.
 */
const reasons: Record<LeftOutFile["reason"], string> = {
  secret: "密钥或登录信息",
  generated: "依赖和版本库",
  "too-large": "超过 50MB",
  unreadable: "无法读取",
  limit: "超过 1000 个文件，其余没有上传",
};

/** Answers where it lies on the Core, and nothing when the person has chosen none. */
export async function uploadFolder(request: FolderUploadRequest): Promise<string | undefined> {
  // A path in the request skips the dialog; closing the dialog without a choice ends quietly
  // below.
  const chosen = request.path ?? (await desktopAPI.openFolderDialog())?.path;
  if (!chosen) return undefined;
  const upload = desktopAPI.selectAndUploadFolder({ ...request, path: chosen });
  const uploaded = await whileWaiting(`正在上传文件夹「${legibleName(chosen)}」`, upload);
  if (!uploaded) return undefined;
  const { path, leftOut } = uploaded;
  toast.success(`已上传文件夹「${legibleName(path)}」`);
  if (leftOut.length > 0) {
    const named = leftOut.map(({ relativePath, reason }) => `${relativePath}（${reasons[reason]}）`);
    toast.warning("有内容没有上传", { description: nameSome(named) });
  }
  return path;
}
