import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { toast } from "../lib/toast";
import type { ShownAttachment } from "./picture-address";
import { toPng } from "../lib/picture-formats";

/** The page does it, since clipboards take PNG only and the browser is the one that can open every picture. */
export async function copyPicture(address: string): Promise<void> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ "image/png": await pngAt(address) })]);
    toast.success("图片已复制到剪贴板");
  } catch (error) {
    console.error("[ChatImageContextMenu] 复制图片失败:", error);
    toast.error(`复制图片失败：${failureText(error)}`);
  }
}

async function pngAt(address: string): Promise<Blob> {
  try {
    const picture = Object.assign(new Image(), { crossOrigin: "anonymous", src: address });
    await picture.decode();
    return await toPng(picture);
  } catch (error) {
    throw new Error("图片数据为空或格式不受支持", { cause: error });
  }
}

/** Where the system has no dialog for the host, the browser asks for the place. */
export async function savePicture(
  { localPath, filename }: ShownAttachment,
  address: string,
  sessionId?: string,
): Promise<void> {
  try {
    if (await desktopAPI.saveImageAs(localPath, filename, sessionId)) toast.success("图片已保存");
  } catch (error) {
    if (error instanceof Error && error.name === "UnavailableError") {
      Object.assign(document.createElement("a"), { href: address, download: filename }).click();
    } else {
      toast.error("保存图片失败", { description: failureText(error) });
    }
  }
}
