import { isImageAttachment, pictureTypeOf, type ChatAttachment } from "@riziro/shared/conversations";
import { desktopAPI } from "../lib/desktop-api";
import { toPng } from "./picture-formats";

/** Why a file does not become an attachment. */
export type Refusal = "folder" | "large" | "unreadable" | "picture" | "unsaved";

export function refusalText(refusal: Refusal, filenames: readonly string[]): string {
  const names = filenames.join("、");
  return {
    folder: `不能添加文件夹，请选择其中的文件：${names}`,
    large: `以下文件超过 100MB，Chat 附件暂不支持，已跳过：${names}`,
    unreadable: `以下文件无法读取，已跳过：${names}`,
    picture: `以下图片已损坏或格式不受支持，请转成 PNG 或 JPEG 后重试：${names}`,
    unsaved: `附件「${names}」保存失败，请重试`,
  }[refusal];
}

/** Gives the file to the host, in a form that providers take. */
export async function upload(conversationId: string, original: File): Promise<ChatAttachment | Refusal> {
  let refusal: Refusal = "unreadable";
  try {
    const start = new Uint8Array(await original.slice(0, 12).arrayBuffer());
    refusal = "picture";
    const file = await forModels(original, pictureTypeOf(start));
    refusal = "unreadable";
    const data = await base64Of(file);
    refusal = "unsaved";
    const mediaType = file.type || "application/octet-stream";
    return (await desktopAPI.saveAttachment({ conversationId, filename: file.name, mediaType, data })).attachment;
  } catch (error) {
    console.error("[ChatView] 保存附件失败:", error);
    return refusal;
  }
}

/** One picture that a provider cannot open would make it refuse every later question of the conversation. */
async function forModels(file: File, pictureType: string | undefined): Promise<File> {
  if (pictureType) {
    (await createImageBitmap(file)).close();
    return new File([file], file.name, { type: pictureType });
  }
  // A drawing is text that models read well.
  if (file.type === "image/svg+xml") return new File([file], file.name, { type: "application/xml" });
  if (!isImageAttachment(file.type)) return file;
  return new File([await toPng(file)], `${file.name.replace(/\.[^.]*$/, "")}.png`, { type: "image/png" });
}

function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,?/, ""));
    reader.onerror = () => reject(reader.error ?? new Error(file.name));
    reader.readAsDataURL(file);
  });
}
