import { isImageAttachment, pictureTypeOf, type ChatAttachment } from "@riziro/shared/conversations";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { FileKeeper } from "./file-keeper";
import { base64Of, fileOfBase64 } from "../lib/base64";
import { desktopAPI } from "../lib/desktop-api";
import { toPng, withinLimits } from "../lib/picture-formats";

/** Why a file does not become an attachment. */
export type Refusal = "folder" | "large" | "unreadable" | "picture" | "unsaved";

export function refusalText(refusal: Refusal, filenames: readonly string[], keeper: FileKeeper): string {
  const names = filenames.join("、");
  return {
    folder: keeper.forAgent
      ? `以下文件夹无法取得本地路径，已跳过：${names}`
      : `不能添加文件夹，请选择其中的文件：${names}`,
    large: `以下文件超过 100MB${reasonAgainstLarge(keeper)}，已跳过：${names}`,
    unreadable: `以下文件无法读取，已跳过：${names}`,
    picture: `以下图片已损坏或格式不受支持，请转成 PNG 或 JPEG 后重试：${names}`,
    unsaved: `附件「${names}」保存失败，请重试`,
  }[refusal];
}

function reasonAgainstLarge({ forAgent }: FileKeeper): string {
  if (!forAgent) return "，Chat 附件暂不支持";
  return forAgent.referTo ? " 且无法取得本地路径" : "，不能传到另一台设备上";
}

export const isLarge = ({ size }: File) => size > MAX_ATTACHMENT_SIZE;

/** "图.png", "图 (2).png" and so on: pasted pictures all have one name. */
export function uniqueName(name: string, taken: readonly string[]): string {
  let unique = name;
  for (let count = 2; taken.includes(unique); count++) unique = name.replace(/(?<=.)(\.[^.]*)?$/, ` (${count})$1`);
  return unique;
}

/** Gives the file to its keeper, in a form that providers take. */
export async function upload(keeper: FileKeeper, original: File): Promise<ChatAttachment | Refusal> {
  let refusal: Refusal = "unreadable";
  try {
    if (isLarge(original)) {
      refusal = "unsaved";
      return (await keeper.forAgent?.referTo?.(original)) ?? "large";
    }
    const start = new Uint8Array(await original.slice(0, 12).arrayBuffer());
    refusal = "picture";
    const [file, smaller] = await forModels(original, pictureTypeOf(start), keeper);
    refusal = "unsaved";
    return await keeper.save(file, file.type || "application/octet-stream", smaller);
  } catch (error) {
    console.error("[附件] 保存失败:", error);
    return refusal;
  }
}

/** Pictures whose type not every system knows. */
const RARE_PICTURES = /\.(hei[cf]|jxl|tiff?|ps[bd])$/i;

/**
 * One picture that a provider cannot open would make it refuse every later question of the conversation. The person keeps
 * theirs in its full size, and models get the second one. Agents find pictures among their files.
 */
async function forModels(
  file: File,
  pictureType: string | undefined,
  { forAgent }: FileKeeper,
): Promise<[File, Blob?]> {
  const typed = (type: string) => new File([file], file.name, { type });
  // A drawing is text that models read well.
  if (!pictureType && file.type === "image/svg+xml") return [typed("application/xml")];
  if (!pictureType && !isImageAttachment(file.type) && !RARE_PICTURES.test(file.name)) return [file];
  // An agent's tools want its layers.
  if (forAgent && /\.ps[bd]$/i.test(file.name)) return [typed("application/octet-stream")];
  const whole = pictureType ? typed(pictureType) : asPng(file.name, await toPng(file).catch(() => drawnByHost(file)));
  if (forAgent) {
    (await createImageBitmap(whole)).close();
    return [whole];
  }
  const smaller = await withinLimits(whole);
  return smaller === whole ? [whole] : [whole, smaller];
}

const asPng = (name: string, picture: Blob) =>
  new File([picture], `${name.replace(/\.[^.]*$/, "")}.png`, { type: picture.type });

async function drawnByHost(file: File): Promise<Blob> {
  const [, type, data] = /^data:([^;]+);base64,(.*)$/s.exec(
    await desktopAPI.drawPicture(file.name, await base64Of(file)),
  )!;
  return fileOfBase64(data!, file.name, type!);
}
